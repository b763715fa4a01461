/*
 * Runs the real service against a fake shell whose request hub is two maps, so a test can call a
 * handler directly and see which listeners are left. The shell and its temporary data folder are
 * shared by all tests, while the bus, the recorded events and the service are made anew for each
 * one. Tests call initializeService first, then send requests through ask or renderer records
 * through the listeners map, and check the answer, the published events or the global console
 * level.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { LOGGING_CHANNELS, LOGGING_EVENTS } from "../../../../shared/channels/logging.ts";
import type { RequestEvent, RequestHandler } from "../../../shell/api/request-hub.ts";
import type { Shell } from "../../../shell/api/shell.ts";
import type { BusEvent } from "../event-bus/bus-event.ts";
import { CentralEventBus } from "../event-bus/central-event-bus.ts";
import { initializeAppFacade } from "../platform/app-facade.ts";
import { providePlatformShell } from "../platform/platform-shell.ts";
import { LoggingConfigurationService } from "./logging-configuration-service.ts";
import { OTelLoggerAdapter } from "./otel-logger-adapter.ts";
import { OTelLoggerFactory } from "./otel-logger-factory.ts";

const dataFolder = mkdtempSync(join(tmpdir(), "kestrune-logging-"));
const handlers = new Map<string, RequestHandler>();
/**
 * Holds one listener per channel, unlike a real emitter.
 */
const listeners = new Map<string, RequestHandler>();
let service: LoggingConfigurationService;
let events: BusEvent[];

beforeAll(async () => {
  const requests = {
    handle: (channel: string, handler: RequestHandler) => handlers.set(channel, handler),
    removeHandler: (channel: string) => handlers.delete(channel),
    on: (channel: string, listener: RequestHandler) => listeners.set(channel, listener),
    // Deletes only when the very same function comes back, so a service that passed a fresh
    // closure to removeListener would leave its entry behind and fail the last test.
    removeListener: (channel: string, listener: RequestHandler) =>
      listeners.get(channel) === listener && listeners.delete(channel),
  };
  const application = {
    name: "Kestrune",
    isPackaged: false,
    getAppPath: () => "/",
    getPath: () => dataFolder,
  };
  // Has to happen before any initializeService, which takes its request hub from this shell.
  providePlatformShell({ requests, application } as unknown as Shell);
  await initializeAppFacade();
});

beforeEach(() => {
  // Keeps log lines out of the test output; returning true tells writers that the stream can take
  // more.
  vi.spyOn(process.stdout, "write").mockReturnValue(true);
  const eventBus = new CentralEventBus();
  events = [];
  eventBus.subscribe((event) => events.push(event));
  service = new LoggingConfigurationService(eventBus);
});

afterEach(async () => {
  // Takes the listeners out of the shared maps before the next test. After the shutdown test it
  // runs a second time, so it must bear being repeated.
  await service.cleanup();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

afterAll(() => {
  providePlatformShell(undefined);
  rmSync(dataFolder, { recursive: true });
});

/**
 * Handlers answer with an envelope, of which only data matters here. On a channel without a
 * handler the envelope is undefined, so reading data throws and the test fails instead of
 * comparing undefined.
 */
async function ask(channel: string, request?: unknown): Promise<unknown> {
  const envelope = await handlers.get(channel)?.({ sender: { id: 1 } } as RequestEvent, request);
  return (envelope as { data: unknown }).data;
}

/**
 * Keeps the order of publication, which the tests on debug mode and cleanup rely on.
 */
function published(type: string): unknown[] {
  return events.filter((event) => event.type === type).map((event) => event.data);
}

/**
 * The level is static, shared by all adapters, and outlives a test; initializeService sets it
 * again each time.
 */
const consoleLevel = () => OTelLoggerAdapter.getGlobalLevel();

describe("LoggingConfigurationService", () => {
  it.each([
    ["production", "info"],
    ["development", "warn"],
  ])("shows in %s what is due there", async (runMode, level) => {
    vi.stubEnv("NODE_ENV", runMode);
    // Set in both cases to show that production ignores it and stays at info, while development
    // follows it to warn.
    vi.stubEnv("KESTRUNE_LOG_LEVEL", "warn");
    await service.initializeService();
    expect(consoleLevel()).toBe(level);
  });

  it("shows everything while debug mode is on", async () => {
    await service.initializeService();
    expect(await ask(LOGGING_CHANNELS.TOGGLE_DEBUG_MODE)).toEqual({ success: true, debugMode: true });
    expect(consoleLevel()).toBe("debug");
    expect(await ask(LOGGING_CHANNELS.GET_CONFIG)).toMatchObject({ debugMode: true, context: "production" });
    // Same context as before, yet it is announced again because debug mode is on: that is the
    // second event below. The same request after debug mode is off changes nothing and adds no
    // event.
    await ask(LOGGING_CHANNELS.SET_EXECUTION_CONTEXT, { context: "production" });
    await ask(LOGGING_CHANNELS.TOGGLE_DEBUG_MODE);
    await ask(LOGGING_CHANNELS.SET_EXECUTION_CONTEXT, { context: "production" });
    expect(consoleLevel()).toBe("info");
    expect(published(LOGGING_EVENTS.DEBUG_MODE_CHANGED)).toMatchObject([
      { enabled: true, context: "debugMode" },
      { enabled: true, context: "debugMode" },
      { enabled: false, context: "production" },
    ]);
  });

  it("only announces a wish for another level", async () => {
    await service.initializeService();
    await ask(LOGGING_CHANNELS.SET_LOG_LEVEL, { level: "debug", transport: "file" });
    // The published request also has loggerName: undefined, which toEqual treats as absent.
    expect(published(LOGGING_EVENTS.LOG_LEVEL_CHANGED)).toEqual([{ level: "debug", transport: "file" }]);
    expect(consoleLevel()).toBe("info");
  });

  it("cleans up at start and on request, and keeps its settings", async () => {
    await service.initializeService();
    await ask(LOGGING_CHANNELS.SET_CLEANUP_CONFIG, { config: { retentionDays: 3 } });
    expect(await ask(LOGGING_CHANNELS.GET_CLEANUP_CONFIG)).toMatchObject({
      config: { retentionDays: 3, enabled: true },
    });
    const answer = await ask(LOGGING_CHANNELS.CLEANUP_LOGS, { dryRun: true });
    expect(answer).toMatchObject({ success: true, result: { success: true, dryRun: true } });
    // The first result is from the start-up run, which initializeService launches without waiting
    // for it; the second is from the request above, whose dryRun overrides the stored false.
    expect(published(LOGGING_EVENTS.CLEANUP_COMPLETED)).toMatchObject([
      { result: { dryRun: false } },
      { result: { dryRun: true } },
    ]);
    expect(await ask(LOGGING_CHANNELS.GET_CLEANUP_STATS)).toMatchObject({
      totalLogFiles: 0,
      oldestFileDate: null,
    });
  });

  describe("with the window's own records", () => {
    const record = { timestamp: 5, level: "warn", loggerName: "kestrune.renderer.main", message: "m" };
    const send = (payload: unknown) => listeners.get(LOGGING_CHANNELS.RENDERER_LOG)?.({} as never, payload);

    it.each([
      ["kestrune.renderer.main", "kestrune.renderer.main"],
      ["kestrune.vault", "kestrune.renderer"],
    ])("writes those of %s as %s", async (loggerName, writtenBy) => {
      await service.initializeService();
      // Spying works only because getLogger hands the service the same instance for the same name.
      const warn = vi.spyOn(OTelLoggerFactory.getLogger(writtenBy), "warn");
      // The record's own processType attribute, "x", is expected to win over the top-level
      // "renderer", and rendererLoggerName keeps the name that was sent even when the fallback
      // logger writes.
      send({ ...record, loggerName, processType: "renderer", attributes: { processType: "x" } });
      expect(warn).toHaveBeenCalledWith("m", {
        processType: "x",
        rendererTimestamp: 5,
        rendererLoggerName: loggerName,
      });
    });

    it("drops what is no record", async () => {
      await service.initializeService();
      const report = vi.spyOn(OTelLoggerFactory.getLogger("kestrune.services.logging-config"), "warn");
      const tooLong = { ...record, processType: "renderer", loggerName: "x".repeat(121) };
      // Three ways to fail: no object at all, a record without processType, and a loggerName of
      // 121 characters. Checking the last call inside the loop ties each warning to its own
      // payload.
      for (const payload of [null, record, tooLong]) {
        send(payload);
        expect(report).toHaveBeenLastCalledWith("Received invalid renderer log payload", { payload });
      }
      expect(report).toHaveBeenCalledTimes(3);
    });

    it("stops listening at the end", async () => {
      await service.initializeService();
      await service.shutdown();
      expect(listeners.size).toBe(0);
    });
  });
});
