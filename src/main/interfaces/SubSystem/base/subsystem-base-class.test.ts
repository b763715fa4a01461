import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { z } from "zod";
import { EncodedAnswer } from "../../../../../shared/encoded-answer.ts";
import type { Shell } from "../../../../shell/api/shell.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { BusEvent } from "../../../core/event-bus/bus-event.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { providePlatformShell } from "../../../core/platform/platform-shell.ts";
import type { ActionDefinition } from "../../../services/action-registry/action-definition.ts";
import { IpcChannelBridge } from "../bridge/ipc-channel-bridge.ts";
import { buildChannelConfig } from "../channel-config/build-channel-config.ts";
import { FakeRequestHub } from "../testing/fake-request-hub.ts";
import { SubSystemError } from "./sub-system-error.ts";
import { SubSystemBaseClass } from "./subsystem-base-class.ts";

const channelConfig = buildChannelConfig((channels) =>
  channels
    .withDirectResponseChannel("notes:get", { requestSchema: z.object({ id: z.string() }) })
    .withAsyncResponseChannel("notes:export", {
      asyncEvents: ["notes:exported"],
      options: { estimatedDuration: 900 },
    })
    .withEventChannel("notes:exported", { rendererChannel: "notes:done", priority: "high", batching: true })
    .withEventChannel("notes:marked", { makesStale: ["note-marks"] }),
);

class NoteLockedError extends SubSystemError {
  readonly code = "NOTE_LOCKED";
}

describe("SubSystemBaseClass", () => {
  let requests: FakeRequestHub;
  let bus: CentralEventBus;
  let events: BusEvent[];
  let notes: SubSystemBaseClass<typeof channelConfig>;

  beforeEach(() => {
    requests = new FakeRequestHub();
    providePlatformShell({ requests } as unknown as Shell);
    bus = new CentralEventBus();
    events = [];
    bus.subscribe((event) => events.push(event));
    notes = new SubSystemBaseClass(bus, { subsystemName: "notes", channelConfig });
  });

  afterEach(() => {
    providePlatformShell(undefined);
    DIContainer.getInstance().reset();
    vi.unstubAllEnvs();
  });

  const eventsOf = (type: string) => events.filter((event) => event.type === type);

  describe("lifecycle", () => {
    it("announces itself, refuses a second start and ends its subscriptions", async () => {
      await expect(async () => notes.publish("notes:changed", {})).rejects.toThrow(
        "SubSystem not initialized - call initialize() first",
      );
      await notes.initialize();
      expect(eventsOf("notes:initialized")[0]).toMatchObject({
        category: "SYSTEM",
        data: { subsystemName: "notes" },
        metadata: { source: "notes", priority: "medium" },
      });
      await expect(notes.initialize()).rejects.toThrow("SubSystem already initialized");

      const onOpened = vi.fn();
      notes.subscribe("vault:opened", onOpened);
      await notes.shutdown();
      bus.publish({ ...events[0]!, type: "vault:opened" });
      notes.publish("notes:changed", {});
      expect(onOpened).not.toHaveBeenCalled();
      expect(eventsOf("notes:changed")).toEqual([]);
      expect(eventsOf("notes:shutdown")).toHaveLength(1);
    });

    it("offers its actions as long as it runs", async () => {
      let offered = [{ id: "notes.other", domain: "notes" }];
      const registry = {
        register: (action: ActionDefinition) => offered.push(action),
        deregister: (id: string) => {
          offered = offered.filter((action) => action.id !== id);
        },
        discover: () => offered,
      };
      DIContainer.getInstance().bind(ServiceTokens.ActionRegistry, registry as never, { type: "singleton" });
      await notes.initialize();
      notes.offerActions([{ id: "notes.read", domain: "notes" } as ActionDefinition]);
      expect(offered.map(({ id }) => id)).toEqual(["notes.other", "notes.read"]);
      await notes.shutdown();
      expect(offered.map(({ id }) => id)).toEqual(["notes.other"]);
    });

    it("gives the cause of a failed start", async () => {
      providePlatformShell(undefined);
      await expect(notes.initialize()).rejects.toMatchObject({
        message: "SubSystem initialization failed",
        details: { subsystemName: "notes", error: expect.stringContaining("shell") },
      });
    });

    it("registers its channels with the shared bridge when there is one", async () => {
      const bridge = new IpcChannelBridge(requests, bus);
      DIContainer.getInstance().bind(ServiceTokens.IpcChannelBridge, bridge, { type: "singleton" });
      await notes.initialize();
      expect(bridge.getStatistics().channels).toEqual(["notes:get", "notes:export"]);
    });

    it("takes over the channels of an instance that was shut down", async () => {
      await notes.initialize();
      await notes.shutdown();
      const successor = new SubSystemBaseClass(bus, { subsystemName: "notes", channelConfig });
      await successor.initialize();
      successor.onIpcEvent("notes:get", ({ id }) => id);
      expect(await requests.invoke("notes:get", { id: "a" })).toMatchObject({ data: "a" });
    });

    it("touches no request channel inside a test harness", async () => {
      vi.stubEnv("TEST_HARNESS", "true");
      await notes.initialize();
      await expect(requests.invoke("notes:get", { id: "1" })).rejects.toThrow("Nothing answers");
    });
  });

  describe("direct requests", () => {
    beforeEach(() => notes.initialize());

    it("wraps a result and passes the typed request on", async () => {
      notes.onIpcEvent("notes:get", ({ id }, { channelName }) => [id.toUpperCase(), channelName]);
      expect(await requests.invoke("notes:get", { id: "a" })).toMatchObject({
        type: "notes:get",
        success: true,
        data: ["A", "notes:get"],
        source: "notes",
        metadata: { channelName: "notes:get", responseMode: "direct" },
      });
    });

    it("wraps a result that another thread has encoded without decoding it", async () => {
      notes.onIpcEvent("notes:get", () => new EncodedAnswer(Buffer.from('{"text":"}"}')));
      const answer = (await requests.invoke("notes:get", { id: "a" })) as EncodedAnswer;
      expect(JSON.parse(Buffer.from(answer.json).toString())).toMatchObject({
        type: "notes:get",
        success: true,
        data: { text: "}" },
        metadata: { channelName: "notes:get" },
      });
    });

    it.each([
      [{ success: false, data: null, error: "gone" }, true],
      [{ success: true, type: "note", metadata: {} }, true],
      [{ success: true, meta: { timestamp: 1 } }, true],
      [{ success: true, meta: {} }, false],
      [{ success: false }, false],
      [{ success: "yes", data: 1 }, false],
    ])("leaves %j unwrapped: %s", async (result, isEnvelope) => {
      notes.onIpcEvent("notes:get", () => result);
      const answer = await requests.invoke("notes:get", { id: "a" });
      if (isEnvelope) expect(answer).toBe(result);
      else expect(answer).toMatchObject({ success: true, data: result });
    });

    it.each([
      [new NoteLockedError("Locked", "notes", { by: "me" }), { code: "NOTE_LOCKED", details: { by: "me" } }],
      [new Error("Locked"), { code: "UNKNOWN_ERROR", details: {} }],
    ])("answers a failing handler with a failure: %s", async (failure, error) => {
      notes.onIpcEvent("notes:get", () => Promise.reject(failure));
      expect(await requests.invoke("notes:get", { id: "a" })).toMatchObject({
        success: false,
        error: { message: "Locked", ...error },
      });
    });

    it("fails without an envelope when the request is invalid or nobody handles it", async () => {
      await expect(requests.invoke("notes:get", { id: 5 })).rejects.toThrow("Validation failed");
      await expect(requests.invoke("notes:get", { id: "5" })).rejects.toThrow(
        "No handler registered for IPC channel: notes:get",
      );
      // @ts-expect-error an undeclared channel is a compile-time error, too
      expect(() => notes.onIpcEvent("notes:burn", () => {})).toThrow(
        "Cannot register handler for unknown IPC channel: notes:burn",
      );
    });
  });

  it.each([
    [undefined, { accepted: true, message: "Processing notes:export request", estimatedCompletionTime: 900 }],
    [
      { accepted: false, taskId: "t1" },
      { accepted: false, taskId: "t1", executionId: "t1", message: "notes:export request rejected" },
    ],
    [
      { taskId: "t1", executionId: "e1", message: "Soon", pages: 3 },
      { accepted: true, taskId: "t1", executionId: "e1", message: "Soon", pages: 3 },
    ],
    [new Error("Full"), { accepted: false, message: "Full", error: { code: "UNKNOWN_ERROR" } }],
  ])("acknowledges an asynchronous request whose handler gives %j", async (result, acknowledgment) => {
    await notes.initialize();
    notes.onIpcEvent("notes:export", async () => {
      if (result instanceof Error) throw result;
      return result;
    });
    expect(await requests.invoke("notes:export")).toMatchObject({
      type: "notes:export",
      taskId: expect.any(String),
      ...acknowledgment,
    });
  });

  describe("events", () => {
    beforeEach(() => notes.initialize());

    it("routes a declared event to its window channel", () => {
      notes.publish("notes:exported", { pages: 3 }, { correlationId: "c1", metadata: { vaultId: "v1" } });
      expect(eventsOf("notes:exported")[0]).toMatchObject({
        correlationId: "c1",
        data: { pages: 3 },
        metadata: {
          vaultId: "v1",
          priority: "high",
          routingMode: "broadcast",
          rendererChannel: "notes:done",
          batching: true,
          requiresRouting: true,
        },
      });
    });

    it("names what an event makes stale, in which vault", () => {
      notes.publish("notes:marked", { vaultId: "v1" });
      expect(eventsOf("datagrid:cache:invalidate")[0]?.data).toMatchObject({
        database: "v1",
        entities: ["note-marks"],
      });
    });

    it("hears an event once through subscribeOnce, also when its handler publishes it again", () => {
      const handler = vi.fn(() => notes.publish("notes:changed", 2));
      notes.subscribeOnce("notes:changed", handler);
      notes.publish("notes:changed", 1);
      expect(handler).toHaveBeenCalledExactlyOnceWith(1);
    });

    it("publishes the failure of a subscriber", async () => {
      const failure = new Error("torn page");
      notes.subscribe("notes:changed", () => Promise.reject(failure));
      notes.publish("notes:changed", {});
      await vi.waitFor(() => expect(eventsOf("notes:error")).toHaveLength(1));
      expect(eventsOf("notes:error")[0]?.data).toEqual({
        error: failure,
        context: { operation: "handler", eventName: "notes:changed", subsystem: "notes" },
      });
    });

    it("does not feed the failure of an error subscriber back to it", () => {
      const handler = vi.fn(() => {
        throw new Error("again");
      });
      notes.subscribe("notes:error", handler);
      notes.emitError(new Error("torn page"), "print");
      expect(handler).toHaveBeenCalledOnce();
    });

    it("counts operations and keeps a short list of recent events", () => {
      notes.trackOperation("index", "e1").end({ notes: 2 });
      notes.trackOperation("index").fail(new Error("full"));
      expect(eventsOf("notes:operation:completed")).toMatchObject([
        { executionId: "e1", data: { operation: "index", success: true, metadata: { notes: 2 } } },
        { data: { success: false, metadata: { error: "full" } } },
      ]);
      for (let index = 0; index < 60; index += 1) notes.publish("notes:changed", index);
      const { eventMetrics, recentEvents, operationMetrics } = notes.getServiceMetrics();
      expect(operationMetrics).toMatchObject([{ operation: "index", count: 2 }]);
      expect(eventMetrics).toContainEqual(
        expect.objectContaining({ eventName: "notes:changed", emitCount: 60 }),
      );
      expect(recentEvents).toHaveLength(10);
    });
  });
});
