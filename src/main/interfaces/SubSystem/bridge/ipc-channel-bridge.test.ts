/*
 * Runs the bridge against a fake request hub and a real event bus, and checks both what the window
 * gets back and what the bus is told. Most cases register a handler, send a request through the
 * hub and compare the recorded events. The last group also attaches a real completion router with
 * a stub window and fake timers, to see which completions and time-outs reach the window.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { ShellWindow } from "../../../../shell/api/window.ts";
import { AsyncCompletionRouter } from "../../../core/event-bus/async-completion-router.ts";
import type { BusEvent } from "../../../core/event-bus/bus-event.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { FakeRequestHub } from "../testing/fake-request-hub.ts";
import { IpcChannelBridge, type IpcHandlerRegistration } from "./ipc-channel-bridge.ts";

describe("IpcChannelBridge", () => {
  let requests: FakeRequestHub;
  let bus: CentralEventBus;
  let bridge: IpcChannelBridge;
  let events: BusEvent[];

  beforeEach(() => {
    requests = new FakeRequestHub();
    bus = new CentralEventBus();
    bridge = new IpcChannelBridge(requests, bus);
    events = [];
    // Subscribed before any request is made, so the list holds the events in the order in which
    // they were published.
    bus.subscribe((event) => events.push(event));
  });

  function register(fields: Partial<IpcHandlerRegistration> = {}): void {
    bridge.registerHandler({
      channel: "notes:get",
      type: "invoke",
      async: false,
      // Echoes the first argument, which lets a test recognise its request in the result.
      handle: (request) => request,
      ...fields,
    });
  }

  it("answers a request and reports its arrival and its result as one operation", async () => {
    register();
    // The handler gets the first argument only, while the event further down carries both.
    expect(await requests.invoke("notes:get", "a", "b")).toBe("a");
    const [received, completed] = events;
    expect(events.map(({ type }) => type)).toEqual(["ipc:request:received", "ipc:async:task:completed"]);
    expect(received?.data).toMatchObject({
      channel: "notes:get",
      args: ["a", "b"],
      windowId: FakeRequestHub.WINDOW_ID,
    });
    expect(completed?.data).toEqual({
      taskId: (received!.data as { taskId: string }).taskId,
      result: "a",
      operation: "notes:get",
    });
    // A shared correlation id is what ties the two events together for a subscriber.
    expect(completed?.correlationId).toBe(received?.correlationId);
  });

  it.each([
    ["Validation failed", { validate: () => false }],
    ["Rate limit exceeded", { rateLimit: { tryAcquire: () => false } }],
  ])("refuses a request before its handler runs: %s", async (message, fields) => {
    const handle = vi.fn();
    register({ ...fields, handle });
    await expect(requests.invoke("notes:get", {})).rejects.toThrow(message);
    expect(handle).not.toHaveBeenCalled();
    // The failure is the only event: a refused request is not announced as received.
    expect(events).toMatchObject([
      { type: "ipc:async:task:failed", data: { operation: "notes:get", error: { message } } },
    ]);
  });

  it("replaces an earlier handler of the same channel and releases all at the end", async () => {
    register({ handle: () => "old" });
    // The hub throws on a second handler for a channel, so this also shows that the bridge removes
    // the old one first.
    register({ handle: () => "new" });
    register({ channel: "notes:seen", type: "on" });
    expect(await requests.invoke("notes:get")).toBe("new");
    expect(bridge.getStatistics()).toEqual({
      totalHandlers: 2,
      handlersByType: { invoke: 1, on: 1 },
      channels: ["notes:get", "notes:seen"],
    });

    // An unknown channel is passed over without an error, and the handlers that are there stay.
    bridge.unregisterHandler("notes:unknown");
    bridge.destroy();
    expect(bridge.getStatistics().totalHandlers).toBe(0);
    await expect(requests.invoke("notes:get")).rejects.toThrow("Nothing answers");
  });

  describe("one-way messages", () => {
    it("replies only when asked to", () => {
      register({ type: "on", handle: () => "seen" });
      expect(requests.send("notes:get")).toEqual([]);
      register({ type: "on", handle: () => "seen", reply: true });
      expect(requests.send("notes:get")).toEqual([["notes:get:response", "seen"]]);
    });

    it("reports refusals and failures on the error channel", () => {
      register({ type: "on", validate: () => false });
      expect(requests.send("notes:get")).toEqual([["notes:get:error", { error: "Validation failed" }]]);
      // A refused one-way message leaves no trace on the bus, unlike a refused request that
      // expects an answer.
      expect(events).toEqual([]);

      const handle = () => {
        throw new Error("no such note");
      };
      register({ type: "on", handle, reply: true });
      expect(requests.send("notes:get")).toEqual([["notes:get:error", { error: "no such note" }]]);
      // The last event is the one to look at, since the message was announced as received before
      // its handler threw.
      expect(events.at(-1)).toMatchObject({ type: "ipc:operation:error", data: { channel: "notes:get" } });
    });
  });

  describe("with the completion router", () => {
    const send = vi.fn();
    const window = { isDestroyed: () => false, page: { send, isDestroyed: () => false } };
    let router: AsyncCompletionRouter;

    beforeEach(() => {
      // Comes before the router is made and used, so that its time-outs run on the fake clock.
      vi.useFakeTimers();
      router = new AsyncCompletionRouter({
        getMainWindow: () => undefined,
        getWindow: () => window as unknown as ShellWindow,
      });
      bus.attachRouter(router);
    });

    afterEach(() => {
      router.destroy();
      // The mock is shared by the whole group, and calls left over from one test would count in
      // the next.
      send.mockClear();
      vi.useRealTimers();
    });

    it("never reports an answered asynchronous request as timed out", async () => {
      // A broadcast completion asks for no routing, so the router has nothing to send for it.
      register({ async: true, eventChannelConfig: { routingMode: "broadcast" } });
      await requests.invoke("notes:get", "a");
      register({ async: true, handle: () => Promise.reject(new Error("no")) });
      await expect(requests.invoke("notes:get")).rejects.toThrow("no");
      // Ten minutes are well past the default of 60 seconds, so a task that was left registered
      // would show up here.
      vi.advanceTimersByTime(600_000);
      expect(send).not.toHaveBeenCalled();
    });

    it("tells the window when an asynchronous request gets no answer in time", () => {
      register({ async: true, timeout: 500, handle: () => new Promise(() => {}) });
      // Not awaited, as the promise never settles. The call runs synchronously as far as the
      // handler, so the task is registered before the clock moves.
      void requests.invoke("notes:get");
      vi.advanceTimersByTime(500);
      expect(send.mock.lastCall?.[1]).toMatchObject({ error: { message: "Task timed out after 500ms" } });
    });

    it("delivers a point-to-point completion to the window that asked", async () => {
      const eventChannelConfig = { routingMode: "point-to-point", rendererChannel: "computed" } as const;
      register({ async: true, eventChannelConfig });
      await requests.invoke("notes:get", "a");
      // An asynchronous request has a registered task, and its completion goes out on the channel
      // of that task.
      expect(send).toHaveBeenCalledExactlyOnceWith(
        "notes:get:completion",
        expect.objectContaining({ type: "ASYNC_COMPLETION", result: "a" }),
      );

      // This handler is not asynchronous, so no task exists and the channel computed from the task
      // id is used instead.
      register({ eventChannelConfig });
      await requests.invoke("notes:get", "b");
      expect(send).toHaveBeenLastCalledWith(
        expect.stringMatching(/^task:.+:complete$/),
        expect.objectContaining({ result: "b" }),
      );
    });
  });
});
