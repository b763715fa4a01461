/*
 * Drives the router with a window that records its messages and with a fake clock, so that time
 * limits can be stepped through exactly. Each test starts with a new window and a router whose
 * page is ready, publishes events through route, and reads the channels or payloads that arrived.
 * After each test the router is destroyed and must have left no timer behind.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { createBridgeCodec } from "../../../../shared/bridge-codec.ts";
import { OTelLoggerFactory } from "../logging/otel-logger-factory.ts";
import { type BusEvent, createBusEvent } from "./bus-event.ts";
import { RendererRouter } from "./renderer-router.ts";
import { RecordingWindow } from "./testing/recording-window.ts";

const CHANNEL = "garden:news";

/**
 * Metadata are merged key by key, so a test can change one of them and keep the channel. Batching
 * is off unless a test asks for it, since it would delay the messages that most tests read at
 * once.
 */
function event(fields: Partial<BusEvent> = {}): BusEvent {
  const { metadata, ...others } = fields;
  return {
    ...createBusEvent({
      type: "garden:changed",
      category: "SYSTEM",
      severity: "info",
      data: {},
      metadata: { rendererChannel: CHANNEL, batching: false, ...metadata },
    }),
    ...others,
  };
}

describe("RendererRouter", () => {
  // Shared by all tests, so its recorded calls are cleared after each one.
  const log = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  let main: RecordingWindow;
  let router: RendererRouter;

  beforeEach(() => {
    // The fake clock comes before the router, so that timers the router starts are under the
    // test's control.
    vi.useFakeTimers();
    vi.spyOn(OTelLoggerFactory, "getLogger").mockReturnValue(log as never);
    main = new RecordingWindow();
    router = new RendererRouter(main);
    router.setRendererReady(true);
  });

  afterEach(() => {
    router.destroy();
    // Has to be counted before the real clock returns. It makes every test also a check that
    // destroy stops the router's timers.
    expect(vi.getTimerCount()).toBe(0);
    vi.useRealTimers();
    vi.restoreAllMocks();
    vi.clearAllMocks();
  });

  const sent = () => main.messages.map(({ payload }) => payload as BusEvent);
  const channels = () => main.messages.map(({ channel }) => channel);
  const notes = () => sent().map(({ data }) => (data as { note: unknown }).note);

  it("takes events for the window, but not answers to one particular window", () => {
    expect(router.shouldRoute(event())).toBe(true);
    expect(router.shouldRoute(event({ metadata: { rendererChannel: "" } }))).toBe(false);
    expect(router.shouldRoute(event({ metadata: { routingMode: "point-to-point" } }))).toBe(false);
  });

  // Notes 1 and 2 are 50 ms apart and count as the same event although their notes differ. Note 3
  // passes because its data carry an id of their own, and note 4 because it comes 150 ms after
  // note 1.
  it("drops what repeats within 100 ms, except approvals", () => {
    const correlationId = "one-run";
    router.route(event({ correlationId, data: { note: 1 } }));
    vi.advanceTimersByTime(50);
    router.route(event({ correlationId, data: { note: 2 } }));
    router.route(event({ correlationId, data: { note: 3, id: "other" } }));
    vi.advanceTimersByTime(100);
    router.route(event({ correlationId, data: { note: 4 } }));
    expect(notes()).toEqual([1, 3, 4]);

    // Same correlation id and no time in between, yet both approvals must arrive.
    for (const note of [5, 6]) router.route(event({ correlationId, category: "HITL", data: { note } }));
    expect(notes()).toEqual([1, 3, 4, 5, 6]);
  });

  // Each row lists the channels in sending order. The third shows that a type has to match as a
  // whole, the last that an event already on the error channel isn't sent there twice.
  it.each([
    ["an error", { severity: "error" }, [CHANNEL, "ui:notifications:error"]],
    ["an approval request", { type: "hitl:request-created" }, [CHANNEL, "ui:activity:feed"]],
    ["a type that only begins like one", { type: "hitl:request-created-again" }, [CHANNEL]],
    [
      "an error on the error channel",
      { severity: "fatal", metadata: { rendererChannel: "ui:notifications:error", batching: false } },
      ["ui:notifications:error"],
    ],
  ])("sends %s on its channels, once each", (_what, fields, expected) => {
    router.route(event(fields));
    expect(channels()).toEqual(expected);
  });

  it("replaces payloads above 10,000 characters of JSON by a summary", () => {
    // The frame {"id":1,"note":""} takes 18 characters, so a note of 9,982 brings the JSON to
    // exactly 10,000, which still passes whole. One more "x" makes 10,001 and yields the summary,
    // which keeps the id. An approval of that size is not shortened.
    const note = "x".repeat(10_000 - JSON.stringify({ id: 1, note: "" }).length);
    router.route(event({ data: { id: 1, note } }));
    router.route(event({ data: { id: 2, note: `${note}x` } }));
    router.route(event({ data: { id: 3, note: `${note}x` }, category: "HITL" }));
    expect(sent().map(({ data }) => data)).toEqual([
      { id: 1, note },
      {
        _compressed: true,
        _originalSize: 10_001,
        summary: { type: "object", keys: ["id", "note"], keyCount: 2 },
        id: 2,
      },
      { id: 3, note: `${note}x` },
    ]);
  });

  it("makes every payload sendable and leaves the published event alone", () => {
    // Collects values that are hard to send: an error with a function on it, bytes, a date, a
    // bigint, a function and a reference to itself.
    const original: Record<string, unknown> = {
      failure: Object.assign(new Error("Frost"), { code: "COLD", retry: () => {} }),
      bytes: new Uint8Array([1, 2]),
      at: new Date(5),
      rows: 7n,
      callback: () => {},
    };
    original.self = original;
    const published = event({ data: original });
    router.route(published);

    // A round trip through the bridge's codec shows that the payload can really be sent.
    const codec = createBridgeCodec();
    const { data } = codec.decode(codec.encode(sent()[0])) as { data: Record<string, unknown> };
    expect(data).toEqual({
      failure: expect.objectContaining({ message: "Frost", code: "COLD" }),
      bytes: new Uint8Array([1, 2]),
      at: new Date(5),
      rows: "7",
      self: "[Circular]",
    });
    // Other receivers see the same event object, so the router has to work on a copy and leave the
    // functions in place.
    expect(published.data).toBe(original);
    expect(original.callback).toBeTypeOf("function");
  });

  // The first 1,000 events fill the queue and later ones are dropped, except for the approval at
  // 9,000. It takes the place of 999, the last event of low priority.
  it("survives a burst while the page loads without losing an approval request", () => {
    router.setRendererReady(false);
    const priorities = ["low", "normal", "high"];
    for (let note = 0; note < 10_000; note++) {
      // 9,000 is divisible by 3, so the approval has only low priority; its category alone must
      // save it.
      const category = note === 9_000 ? "HITL" : "SYSTEM";
      const priority = priorities[note % 3]!;
      router.route(event({ category, data: { note }, metadata: { priority } }));
      // A minute passes in all, so waiting long must not cost any events either.
      if (note % 1000 === 0) vi.advanceTimersByTime(6_000);
    }
    expect(main.messages).toEqual([]);
    expect(log.error).toHaveBeenCalledWith(
      "[RendererRouter] Event queue full, dropping event: garden:changed",
      expect.anything(),
    );

    router.setRendererReady(true);
    // Read without moving the clock, so the queue has to be delivered within setRendererReady.
    const kept = notes() as number[];
    const ranked = (rank: number) => Array.from({ length: 1000 }, (_, n) => n).filter((n) => n % 3 === rank);
    // High priority comes first, then normal, then low, each in the order of publishing: 333 + 333
    // + 333 events and the approval make 1,000.
    expect(kept).toEqual([...ranked(2), ...ranked(1), ...ranked(0).slice(0, -1), 9_000]);
  });

  // Notes 101 and 102 are held back, while another channel still sends at once.
  it("holds a channel back after 100 messages and keeps their order", () => {
    const publish = (note: number) => router.route(event({ data: { note } }));
    for (let note = 1; note <= 102; note++) publish(note);
    expect(main.messages).toHaveLength(100);
    router.route(event({ metadata: { rendererChannel: "garden:weather" }, data: { note: "sun" } }));
    expect(notes().at(-1)).toBe("sun");

    vi.advanceTimersByTime(1_001);
    // The new event must not overtake the two that were waiting.
    publish(103);
    expect(notes().slice(-3)).toEqual([101, 102, 103]);

    for (let note = 104; note <= 203; note++) publish(note);
    // 104 messages had arrived before, "sun" among them. Notes 104 to 200 add 97, which with 101
    // to 103 make the 100 that the channel may send; 201 to 203 wait.
    expect(main.messages).toHaveLength(201);
    vi.advanceTimersByTime(5_000);
    expect(notes().slice(-3)).toEqual([201, 202, 203]);
  });

  it("gathers ordinary events until there are five, 200 ms have passed or an urgent one follows", () => {
    const publish = (note: number) => router.route(event({ data: { note }, metadata: { batching: true } }));
    for (const note of [1, 2, 3, 4]) publish(note);
    expect(notes()).toEqual([]);
    vi.advanceTimersByTime(200);
    expect(notes()).toEqual([1, 2, 3, 4]);

    // The fifth event sends the batch with no time passing.
    for (const note of [5, 6, 7, 8, 9]) publish(note);
    expect(notes()).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9]);

    publish(10);
    // The urgent event pushes out the waiting note 10 and arrives after it, so the order holds.
    router.route(event({ data: { note: "urgent" }, metadata: { batching: true, priority: "high" } }));
    expect(notes().slice(-2)).toEqual([10, "urgent"]);
  });

  it("keeps a batch for a page that reloads or crashes", () => {
    const publish = (note: number) => router.route(event({ data: { note }, metadata: { batching: true } }));
    publish(1);
    // The batch falls due while the page is loading. It must neither be sent then nor get lost,
    // and must arrive exactly once afterwards.
    router.setRendererReady(false);
    vi.advanceTimersByTime(200);
    router.setRendererReady(true);
    vi.advanceTimersByTime(200);
    expect(notes()).toEqual([1]);

    // Here nobody calls setRendererReady: the router has to try again by itself and deliver within
    // 1,200 ms of the page's recovery.
    main.isCrashed = true;
    publish(2);
    vi.advanceTimersByTime(10_000);
    main.isCrashed = false;
    vi.advanceTimersByTime(1_200);
    expect(notes()).toEqual([1, 2]);
  });

  it("sends open batches when it is destroyed", () => {
    router.route(event({ data: { note: 1 }, metadata: { batching: true } }));
    // The cleanup after the test calls destroy again, so a second call must do no harm and send
    // nothing twice.
    router.destroy();
    expect(notes()).toEqual([1]);
  });
});
