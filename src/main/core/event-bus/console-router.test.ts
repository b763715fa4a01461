/*
 * Checks which events the console router lets through, which console method it uses and the exact
 * text it prints. Console methods are replaced by recorders that fill one shared list, and the
 * clock stands still, so timestamps can be compared literally. Most tests go through print, which
 * asks shouldRoute before route, as the bus does. Environment variables are stubbed before a
 * router is built, since the router reads them in its constructor.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { type BusEvent, createBusEvent } from "./bus-event.ts";
import { ConsoleRouter } from "./console-router.ts";
import type { ConsoleRouterConfig } from "./console-router-config.ts";

/**
 * The correlation id is fixed because the one-line format prints its first eight characters. The
 * given fields come last and can replace any default.
 */
function event(fields: Partial<BusEvent> = {}): BusEvent {
  return {
    ...createBusEvent({ type: "garden:changed", category: "SYSTEM", severity: "info", data: {} }),
    correlationId: "12345678-rest",
    ...fields,
  };
}

describe("ConsoleRouter", () => {
  // Emptied in place after each test, since the recorders hold on to this very array.
  const written: [level: string, text: string][] = [];

  beforeEach(() => {
    // Event and router are created at the same frozen instant, which is why relative times read
    // "+0.000s". Month 0 is January.
    vi.useFakeTimers({ now: Date.UTC(2026, 0, 31, 9, 15, 2, 123) });
    for (const level of ["error", "warn", "info", "debug"] as const) {
      vi.spyOn(console, level).mockImplementation((text) => written.push([level, text]));
    }
  });
  afterEach(() => {
    written.length = 0;
    vi.useRealTimers();
    vi.unstubAllEnvs();
    vi.restoreAllMocks();
  });

  // Returns the latest text written in the test, or undefined if there is none. After an earlier
  // print, a rejected event would therefore return the earlier text.
  function print(options: boolean | Partial<ConsoleRouterConfig>, published: BusEvent): string | undefined {
    const router = new ConsoleRouter(options);
    if (router.shouldRoute(published)) router.route(published);
    return written.at(-1)?.[1];
  }

  // Asks only shouldRoute. Empty options mean verbosity 0, which holds back even a fatal event;
  // false means verbosity 1, which still admits the category CRITICAL at severity "info". In the
  // last row both patterns match "garden:changed", and the exclusion wins.
  it.each<[string, boolean | Partial<ConsoleRouterConfig>, Partial<BusEvent>, boolean]>([
    ["nothing by default", {}, { severity: "fatal" }, false],
    ["errors when switched off", false, { severity: "error" }, true],
    ["critical events when switched off", false, { category: "CRITICAL" }, true],
    ["nothing else when switched off", false, {}, false],
    ["no stream below verbosity 4", { verbosity: 3 }, { data: { streamId: "s" } }, false],
    ["streams when switched on", true, { type: "stream:chunk" }, true],
    ["no log entries, however verbose", true, { type: "logging:log-entry" }, false],
    ["included types alone", { verbosity: 2, includeTypes: ["a"], excludeTypes: ["a"] }, { type: "a" }, true],
    ["no other than included types", { verbosity: 2, includeTypes: ["a"] }, {}, false],
    ["no excluded types", { verbosity: 2, excludeTypes: ["garden:changed"] }, {}, false],
    [
      "no excluded patterns",
      { verbosity: 2, includePatterns: [/garden/], excludePatterns: [/ch/] },
      {},
      false,
    ],
  ])("shows %s", (_what, options, fields, expected) => {
    expect(new ConsoleRouter(options).shouldRoute(event(fields))).toBe(expected);
  });

  it("lets the environment change the verbosity, but not what followed from it", () => {
    // parseInt reads the leading 3. Verbosity 3 lets this plain event through, yet the line stays
    // compact and without data, because those defaults were derived from the given verbosity 1.
    vi.stubEnv("EVENT_BUS_VERBOSITY", "3x");
    vi.stubEnv("EVENT_BUS_INCLUDE_TYPES", "garden:changed, other");
    expect(print({ verbosity: 1, colorOutput: false }, event({ data: { a: 1 } }))).toBe(
      "📋 +0.000s[garden:changed]",
    );
    // The list is split at commas without trimming, so the second entry is " other" with a blank
    // and does not match.
    expect(new ConsoleRouter(true).shouldRoute(event({ type: "other" }))).toBe(false);
    // Outside 0 to 4 the value is ignored, and the empty options leave verbosity 0.
    vi.stubEnv("EVENT_BUS_VERBOSITY", "7");
    expect(new ConsoleRouter({}).shouldRoute(event())).toBe(false);
  });

  it.each<[Partial<ConsoleRouterConfig>, Partial<BusEvent>, string]>([
    [{ timestampFormat: "none" }, { type: "STREAM_CHUNK" }, "📦 [STREAM_CHUNK]"],
    [{ timestampFormat: "unix", showMetadata: true }, { timestamp: 12 }, "📋 12[garden:changed] (12345678)"],
    [{ showData: true }, { data: { a: 1, b: 2, c: 3 } }, "📋 +0.000s[garden:changed] {a, b, c}"],
    [
      { showData: true },
      { data: { a: 1, b: 2, c: 3, d: 4, e: 5 } },
      "📋 +0.000s[garden:changed] {a, b, c, ... +2}",
    ],
    [
      { showLoggingEvents: true, showMetadata: true },
      {
        type: "logging:log-entry",
        data: { level: "warn", serviceName: "beds", message: "Dry", spanId: "s" },
      },
      "🟡 +0.000s[beds] Dry (trace:)",
    ],
  ])("prints one line with %o", (options, fields, expected) => {
    // Streaming is switched on so that the STREAM_CHUNK row reaches the console at verbosity 2.
    // The row's own options come last and win.
    const shown = { verbosity: 2, showStreamingEvents: true, colorOutput: false, ...options };
    expect(print(shown, event(fields))).toBe(expected);
  });

  it("prints a block with the payload", () => {
    // Verbosity 3 alone brings the block, the ISO times, the metadata and the data. Both times are
    // equal only because the clock is frozen.
    expect(print({ verbosity: 3, colorOutput: false }, event({ data: { bed: { roses: 2 } } }))).toBe(
      `📋 📋 2026-01-31T09:15:02.123Z[ConsoleRouter:garden:changed]
  Timestamp: 2026-01-31T09:15:02.123Z
  Correlation ID: 12345678-rest
  Category: SYSTEM
  Severity: info
  Data: {
    "bed": {
      "roses": 2
    }
  }`,
    );
  });

  // An event of category ERROR goes to console.error but stays gray, as its severity is "info" and
  // its type says nothing.
  it("chooses the stream by category, but the colour by severity and type", () => {
    print(false, event({ category: "ERROR" }));
    print({ verbosity: 2 }, event({ severity: "warning" }));
    print({ verbosity: 2 }, event({ type: "WORK_COMPLETED" }));
    expect(written).toEqual([
      ["error", "\x1b[90m📋 +0.000s[garden:changed]\x1b[0m"],
      ["warn", "\x1b[33m📋 +0.000s[garden:changed]\x1b[0m"],
      ["info", "\x1b[32m📋 +0.000s[WORK_COMPLETED]\x1b[0m"],
    ]);
  });

  it.each([
    ["ipc:request:received", "args"],
    ["ipc:async:task:completed", "result"],
    ["hitl:request-responded", "response"],
  ])("never prints what %s carries in its %s", (type, field) => {
    // Verbosity 4 is needed for the compact form: below it, a line shows only field names, and the
    // value could not appear even without redaction.
    for (const compact of [true, false]) {
      const text = print({ verbosity: 4, compact }, event({ type, data: { [field]: { key: "secret" } } }));
      expect(text).toContain("[redacted]");
      expect(text).not.toContain("secret");
    }
  });

  it("prints the reason when a payload has no JSON text", () => {
    const data: Record<string, unknown> = {};
    // An object that contains itself makes JSON.stringify throw.
    data.self = data;
    expect(print(true, event({ data }))).toContain("[not serializable: Converting circular structure");
  });
});
