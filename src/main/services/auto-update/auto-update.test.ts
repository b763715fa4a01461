/*
 * Runs the real service, installer, publisher and actions against an updater that the tests speak
 * for. A test usually begins a check or an installation, lets the updater say something, and then
 * looks at the result, the published phases or the calls made. Time is faked, so that timeouts of
 * a minute or more pass at once.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { UpdateStatus } from "../../../../shared/channels/system.ts";
import type { ShellUpdater, UpdaterNotices } from "../../../shell/api/updater.ts";
import { createUpdateActions } from "./create-update-actions.ts";
import { CHECK_TIMEOUT_MS, UpdateCheckService } from "./update-check-service.ts";
import { UpdateInstaller } from "./update-installer.ts";
import { UpdateStatusPublisher } from "./update-status-publisher.ts";

/**
 * Shared by all tests and not reset between them, so calls on it can't be counted for one test.
 */
const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };

/** An updater that says what the test tells it to. */
class ScriptedUpdater implements ShellUpdater {
  /**
   * Returns nothing by itself. How a check ends depends on what is said afterwards, or on time
   * passing.
   */
  readonly check = vi.fn();
  readonly quitAndInstall = vi.fn();
  /**
   * Listeners of different notices share one map. With never as the parameter each of them fits,
   * at the price of the cast in say.
   */
  readonly #listeners = new Map<string, Set<(notice: never) => void>>();

  readonly on: ShellUpdater["on"] = (name, listener) => {
    const listeners = this.#listeners.get(name) ?? new Set();
    // Set.add returns the set itself, so this adds the listener and stores the set in one go.
    this.#listeners.set(name, listeners.add(listener));
    return () => void listeners.delete(listener);
  };

  say<Name extends keyof UpdaterNotices>(name: Name, notice: UpdaterNotices[Name]): void {
    // Goes through a copy, so that listeners which come or go during the notice don't change who
    // is told.
    for (const listener of Array.from(this.#listeners.get(name) ?? [])) listener(notice as never);
  }
}

/**
 * By default nothing stands in the way of an automatic check: the setting is on and the
 * application is packaged.
 */
function start(settings: Record<string, unknown> = { appUpdate: { autoUpdate: true } }, isPackaged = true) {
  const updater = new ScriptedUpdater();
  const quitIntent = { set: vi.fn<(intent: { resume(): void }) => void>(), clear: vi.fn() };
  const quit = vi.fn();
  const endWithoutUpdate = vi.fn();
  const service = new UpdateCheckService({
    application: { isPackaged, version: "1.0.0" },
    updater,
    installer: new UpdateInstaller({ updater, quitIntent, quit, endWithoutUpdate }),
    // A setting that a test doesn't name is null, as if the user had never set it.
    findSettings: () => ({ getGlobalSetting: (key: string) => settings[key] ?? null }),
  });
  const events: { severity: string; data: unknown }[] = [];
  // Only publish is there, hence the cast where the bus is passed on. What is published is kept in
  // order.
  const bus = { publish: (event: { severity: string; data: unknown }) => void events.push(event) };
  service.setStatusPublisher(new UpdateStatusPublisher(bus as never, "auto-update"));
  service.initializePersistentHandlers(logger);
  const phases = () => events.map(({ data }) => (data as { status: UpdateStatus }).status.phase);
  return { service, updater, quitIntent, quit, endWithoutUpdate, events, phases };
}

// Must come before the service is created, so that the timers it sets are faked ones.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

describe("a check", () => {
  // The first row shows that a check is off as long as nothing is set. In the last one the setting
  // is on, so only the missing packaging can stop it.
  test.each([
    [{}, true, "disabled"],
    [{ appUpdate: { autoUpdate: false } }, true, "disabled"],
    [{ appUpdate: true, appAutoUpdate: false }, true, "disabled"],
    [{ appUpdate: { autoUpdate: true } }, false, "dev-mode"],
  ])("with the settings %j, packaged %s, ends as %s", async (settings, isPackaged, status) => {
    const { service, updater } = start(settings, isPackaged);
    expect(await service.checkAutomatically(logger)).toMatchObject({ status });
    expect(updater.check).not.toHaveBeenCalled();
  });

  test("is shared by all who ask meanwhile, and ignores the settings when the user asks", async () => {
    const { service, updater, phases } = start({ appUpdate: { autoUpdate: false } });
    // Both are asked before the updater answers, so the one notice below has to settle the two
    // promises.
    const checks = [service.checkManually(logger), service.checkManually(logger)];
    updater.say("not-available", undefined);
    expect(await Promise.all(checks)).toEqual([{ status: "up-to-date" }, { status: "up-to-date" }]);
    expect(updater.check).toHaveBeenCalledOnce();
    expect(phases()).toEqual(["checking", "idle"]);
  });

  test("that fails says so for a while", async () => {
    const { service, updater, events } = start();
    // Not awaited yet: the check can't end before the updater has spoken, and awaiting it here
    // would hang the test.
    const check = service.checkAutomatically(logger);
    updater.say("error", { message: "offline" });
    expect(await check).toMatchObject({ status: "error", error: "offline" });
    expect(events.at(-1)?.severity).toBe("error");
    // The error is shown for a minute at most, then the status falls back to idle.
    await vi.advanceTimersByTimeAsync(60_000);
    expect(service.getUpdateStatus()).toEqual({ phase: "idle" });
  });

  test("may end before its download, which is kept all the same", async () => {
    const { service, updater } = start();
    const check = service.checkAutomatically(logger);
    updater.say("available", { releaseName: "2.0.0" });
    // The release was announced but its download never finished, so the check ends by its own
    // timeout.
    await vi.advanceTimersByTimeAsync(CHECK_TIMEOUT_MS);
    expect(await check).toMatchObject({ status: "error" });
    // No check is running any more. The persistent handlers must still take the notice.
    updater.say("downloaded", { releaseName: "2.0.0" });
    expect(service.getPendingUpdate()).toMatchObject({ version: "2.0.0" });

    // A later check that fails must not hide the release that is ready to be installed.
    const next = service.checkAutomatically(logger);
    updater.say("error", { message: "offline" });
    expect(await next).toMatchObject({ status: "error" });
    expect(service.getUpdateStatus()).toMatchObject({ phase: "ready", version: "2.0.0" });
    service.clearPendingUpdate();
    // Nor does the failed check's error come to light once the release is gone.
    expect(service.getUpdateStatus()).toEqual({ phase: "idle" });
  });
});

describe("installing", () => {
  // No check is needed for this: the notice alone makes the release pending.
  const startWithDownload = () => {
    const started = start();
    started.updater.say("downloaded", { releaseName: "2.0.0" });
    return started;
  };

  test("waits until everything has stopped, and happens once", () => {
    const { service, updater, quitIntent, quit } = startWithDownload();
    service.applyUpdate(logger);
    // The first call is still waiting for the application to quit, so the second must not quit
    // again.
    service.applyUpdate(logger);
    expect(quit).toHaveBeenCalledOnce();
    expect(updater.quitAndInstall).not.toHaveBeenCalled();
    // Plays the part of the quitting application, which resumes the intent once everything has
    // stopped. Only then may the installer run.
    quitIntent.set.mock.calls[0]?.[0].resume();
    expect(updater.quitAndInstall).toHaveBeenCalledOnce();
  });

  test("can be tried again when the application refused to quit", () => {
    const { service, quitIntent, quit } = startWithDownload();
    // Fails only the first time, so the second attempt shows that the refusal left nothing behind
    // that blocks it.
    quit.mockImplementationOnce(() => {
      throw new Error("not now");
    });
    service.applyUpdate(logger);
    expect(quitIntent.clear).toHaveBeenCalledOnce();
    service.applyUpdate(logger);
    expect(quit).toHaveBeenCalledTimes(2);
  });

  test.each(["throws", "does nothing"])("an installer that %s still lets the application end", (how) => {
    const { service, updater, quitIntent, endWithoutUpdate } = startWithDownload();
    // For "does nothing" the plain mock is enough, as it returns without ending anything.
    if (how === "throws") {
      updater.quitAndInstall.mockImplementation(() => {
        throw new Error("broken");
      });
    }
    service.applyUpdate(logger);
    quitIntent.set.mock.calls[0]?.[0].resume();
    // Gives the installer that does nothing time to be given up on. For the one that throws, it
    // shows that the application isn't ended a second time.
    vi.advanceTimersByTime(60_000);
    expect(endWithoutUpdate).toHaveBeenCalledOnce();
  });
});

describe("the actions", () => {
  test("an agent needs approval to restart the application, and a check may take as long as its download", async () => {
    const { service } = start();
    const actions = new Map(createUpdateActions(service, logger).map((action) => [action.id, action]));
    const apply = actions.get("system.applyUpdate");
    expect(apply?.hitl).toEqual({ agent: "required" });
    expect(await apply?.buildApprovalPayload?.({}, {} as never)).toMatchObject({
      impact: expect.stringContaining("starts again"),
    });
    // If the action's limit were the shorter one, it would cut the check off before the check
    // could report its own timeout.
    expect(actions.get("system.checkAppUpdate")?.timeoutMs).toBeGreaterThan(CHECK_TIMEOUT_MS);
  });

  test("a scheduled check respects the settings, and the user's own doesn't", async () => {
    // With the setting off, the two runs can only differ by who triggered them.
    const { service, updater } = start({ appUpdate: { autoUpdate: false } });
    const check = createUpdateActions(service, logger).find(({ id }) => id === "system.checkAppUpdate");
    const run = (input: unknown) => check?.execute(input, {} as never);
    // A check that the settings forbid still counts as a success for the scheduler, unlike the
    // failed one below.
    expect(await run({ _triggeredBy: "cron" })).toMatchObject({ success: true, status: "disabled" });
    // Gets past the same setting and reaches the updater, whose error then becomes the action's
    // result.
    const asked = run({ _triggeredBy: "manual" });
    updater.say("error", { message: "offline" });
    expect(await asked).toMatchObject({ success: false, status: "error", error: "offline" });
  });
});
