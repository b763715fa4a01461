/*
 * Replaces console.log by a collector and compares the lines that the observer prints. The table
 * creates a new observer for each row, while the last test keeps a single one, because it follows
 * how tracking and the show-all switch change its state.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { type BusEvent, createBusEvent } from "../bus-event.ts";
import { StreamConsoleObserver, type StreamConsoleObserverOptions } from "./stream-console-observer.ts";

/**
 * The fixed UTC time makes the prefix "[09:15:02.123]" predictable in every time zone.
 */
function event(fields: Partial<BusEvent>): BusEvent {
  return {
    ...createBusEvent({ type: "garden:changed", category: "SYSTEM", severity: "info", data: {} }),
    timestamp: Date.UTC(2026, 0, 31, 9, 15, 2, 123),
    ...fields,
  };
}

describe("StreamConsoleObserver", () => {
  const lines: string[] = [];
  beforeEach(() => {
    vi.spyOn(console, "log").mockImplementation((line) => lines.push(line));
  });
  afterEach(() => {
    // Emptied in place, because the mocked console.log and the tests share this one array.
    lines.length = 0;
    vi.restoreAllMocks();
  });

  // Each row holds the event's fields, the options and the lines without their time. A chunk
  // prints nothing even with severity "error", since its type is decided first. A provider call
  // with an unknown phase and a "failed" event of severity "debug" stay hidden although debug
  // events are on. "garden:changed" has 14 characters and is padded to 20.
  it.each<[Partial<BusEvent>, StreamConsoleObserverOptions, string[]]>([
    [
      { type: "stream:completed", data: { duration: 5, totalChunks: 2, toolCalls: [] } },
      {},
      ["✅ Streaming ← Complete (5ms, 2 chunks, 0 tokens)"],
    ],
    [
      {
        type: "stream:completed",
        data: {
          duration: 5,
          totalChunks: 2,
          usage: { totalTokens: 9 },
          toolCalls: [{ name: "dig" }, { name: "sow" }],
        },
      },
      {},
      ["✅ Streaming ← Complete (5ms, 2 chunks, 9 tokens)", "🔧 Tool calls collected: dig, sow"],
    ],
    [{ type: "stream:chunk", severity: "error" }, {}, []],
    [
      { type: "provider:called", data: { phase: "api_call_start" } },
      {},
      ["🚀 OpenAI API → Sending request to model..."],
    ],
    [{ type: "provider:called", data: { phase: "other" } }, { showDebugEvents: true }, []],
    [{ type: "error:occurred", category: "provider" }, {}, ["❌ OpenAI API Error: Unknown error"]],
    [{ type: "work:failed", severity: "debug" }, { showDebugEvents: true }, []],
    [{ type: "system:note", severity: "warning" }, {}, ["INFO    SYSTEM       system:note         "]],
    [{}, {}, []],
    [{}, { showDebugEvents: true }, ["INFO    SYSTEM       garden:changed      "]],
  ])("describes %o with %o", async (fields, options, expected) => {
    await new StreamConsoleObserver(options).onEvent(event(fields));
    expect(lines).toEqual(expected.map((line) => `[09:15:02.123] ${line}`));
  });

  it("follows only tracked operations until it shows all", async () => {
    const observer = new StreamConsoleObserver({ filterCorrelationIds: true });
    // Severity "error" passes every later rule, so the result depends on the correlation filter
    // alone.
    const shown = async (correlationId: string) => {
      lines.length = 0;
      await observer.onEvent(event({ correlationId, severity: "error" }));
      return lines.length > 0;
    };
    expect(await shown("a")).toBe(false);
    observer.trackCorrelationId("a");
    expect([await shown("a"), await shown("b")]).toEqual([true, false]);
    observer.untrackCorrelationId("a");
    expect(await shown("a")).toBe(false);
    // "a" is no longer tracked here, so it is the switch that lets the event through.
    observer.setShowAllEvents(true);
    expect(await shown("a")).toBe(true);
  });
});
