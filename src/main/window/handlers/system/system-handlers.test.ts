/*
 * Drives the system handlers through their IPC channels, as the window would, and checks both the
 * answers and the effects on disk, toasts and quitting. A fresh desktop is built for each test,
 * and services are bound only where a test needs them, so an unbound service is itself a case
 * under test. Handlers that act after a delay are tested with fake timers, which have to be
 * installed before the request that starts the delay.
 */
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { SystemIpcChannel as Channel } from "../../../../../shared/channels/system.ts";
import { CLEAR_DATA_CATEGORIES } from "../../../../../shared/user-data/clear-data-categories.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { noteRunningExport } from "../../../services/export/runs/running-exports.ts";
import { HandlersDesktop } from "../testing/handlers-desktop.ts";
import { SystemHandlers } from "./system-handlers.ts";
import { SystemUtilityHandlers } from "./system-utility-handlers.ts";

let desktop: HandlersDesktop;

// The desktop constructs the handlers anew rather than through their shared instance, so no test
// sees the state of another.
beforeEach(() => {
  desktop = new HandlersDesktop();
  desktop.start(SystemHandlers);
});

// Real timers come back here and not at the end of a test, so a failed assertion cannot leave fake
// ones to the next test.
afterEach(() => {
  vi.useRealTimers();
  desktop.shutdown();
});

const ask = (channel: string, payload?: unknown) => desktop.requests.invoke(channel, payload);
/**
 * Reads every event on the bus as a toast, so it suits only tests in which nothing else is
 * published.
 */
const toasts = () => desktop.events.map(({ data }) => (data as { message: string }).message);

it("takes only a press of OK for a yes", async () => {
  const alert = { title: "Delete", message: "Really?", type: "warning" };
  // The answers are button positions: 0 is OK, 1 is Cancel, and -1 is neither of them. The last
  // two must both count as a no.
  desktop.messageBox.mockResolvedValueOnce(0).mockResolvedValueOnce(1).mockResolvedValueOnce(-1);
  // Each request is awaited before the next, which keeps the answers in the order of the queued
  // button positions.
  const answers = [await ask(Channel.ALERT_DIALOGUE, alert), await ask(Channel.ALERT_DIALOGUE, alert)];
  answers.push(await ask(Channel.ALERT_DIALOGUE, alert));
  const denied = { status: "error", message: "User denied" };
  expect(answers).toEqual([{ status: "success", message: "User confirmed" }, denied, denied]);
});

describe("deleting all data", () => {
  it("stops everything first, and quits", async () => {
    const config = join(desktop.userData, "config");
    mkdirSync(join(config, "database"), { recursive: true });
    writeFileSync(join(config, "database/actors.db"), "");
    // Checks the order from inside the barrier: the folder must still exist while things are being
    // stopped. Were it gone, the rejection would be caught by the handler, and the test would fail
    // further down because the application does not quit.
    const run = vi.fn(async () => expect(existsSync(config)).toBe(true));
    desktop.bind(ServiceTokens.RuntimeShutdownBarrier, { run });
    await ask(Channel.DELETE_ALL_DATA);
    expect(run).toHaveBeenCalledOnce();
    expect(existsSync(config)).toBe(false);
    expect(desktop.forgetPages).toHaveBeenCalledOnce();
    expect(desktop.quit).toHaveBeenCalledOnce();
  });

  it("deletes nothing while something still runs", async () => {
    mkdirSync(join(desktop.userData, "config"));
    desktop.bind(ServiceTokens.RuntimeShutdownBarrier, {
      run: async () => Promise.reject(new Error("busy")),
    });
    // The handler logs the error and answers nothing, just as it does after a success. Only the
    // folder and the missing quit tell the two apart.
    expect(await ask(Channel.DELETE_ALL_DATA)).toBeUndefined();
    expect(existsSync(join(desktop.userData, "config"))).toBe(true);
    expect(desktop.quit).not.toHaveBeenCalled();
  });
});

describe("clearing user data", () => {
  const done = { success: true };

  // The last column says whether the application quits. Without restartRequired the categories in
  // the results decide, so agents lead to a quit and caches do not. An explicit false prevents it,
  // and a failure prevents it even when restartRequired is true.
  it.each([
    ["a category", { success: true, results: { agents: done } }, true],
    ["caches only", { success: true, results: { cacheAndTemp: done } }, false],
    ["nothing", { success: true, results: {}, restartRequired: false }, false],
    ["an invalid request", { success: false, results: { agents: { success: false } } }, false],
    ["a failure that the user has to read", { success: false, results: {}, restartRequired: true }, false],
  ])("answers, then quits where that is due: %s", async (_case, result, quits) => {
    // Must come before the request, or the handler would start its delay on the real clock and the
    // step of 500 ms below would not reach it.
    vi.useFakeTimers();
    desktop.bind(ServiceTokens.UserDataCleaner, { clearUserData: async () => result });
    expect(await ask(Channel.CLEAR_USER_DATA, { categories: ["agents"] })).toEqual(result);
    expect(desktop.quit).not.toHaveBeenCalled();
    vi.advanceTimersByTime(500);
    expect(desktop.quit).toHaveBeenCalledTimes(quits ? 1 : 0);
  });

  it("deletes nothing as long as the user has Kestrune go on with other work, but for caches", async () => {
    const clearUserData = vi.fn(async () => ({ success: true, results: { cacheAndTemp: done } }));
    desktop.bind(ServiceTokens.UserDataCleaner, { clearUserData });
    // The user refuses to let the application end. This holds for all requests of the test, so the
    // last one succeeds because it is not asked about, not because the answer changed.
    desktop.bind(ServiceTokens.AppLifecycleHandler, { isQuitAgreed: async () => false });
    const answer = await ask(Channel.CLEAR_USER_DATA, { categories: ["activityLog"] });
    expect(answer).toMatchObject({ isDeclined: true, success: false });
    await ask(Channel.DELETE_ALL_DATA);
    expect(desktop.quit).not.toHaveBeenCalled();
    expect(clearUserData).not.toHaveBeenCalled();
    // A request for caches alone skips the question and goes straight to the cleaner.
    expect(await ask(Channel.CLEAR_USER_DATA, { categories: ["cacheAndTemp"] })).toMatchObject({
      success: true,
    });
  });

  it("refuses to delete a vault that is being exported before it asks whether Kestrune may end", async () => {
    const refusal = { success: false, results: { vaults: { success: false } } };
    const isQuitAgreed = vi.fn(async () => false);
    const dataPath = join(desktop.userData, "vaults-data/vault-1");
    const vaultService = {
      getVaultIds: async () => ["vault-1"],
      getVaultInfo: async (id: string) => ({ id, name: "Letters", dataPath }),
    };
    // The cleaner is a stub that refuses every time. What the test observes is whether the request
    // reaches it directly or stops at the question before.
    desktop.bind(ServiceTokens.UserDataCleaner, { clearUserData: async () => refusal });
    desktop.bind(ServiceTokens.AppLifecycleHandler, { isQuitAgreed });
    desktop.bind(ServiceTokens.SchedulerSubsystem, { getTasksByKind: () => [] });
    desktop.bind(ServiceTokens.FileSystemInfra, { vaultService } as never);
    // Marks the vault as being exported until the returned function is called.
    const end = noteRunningExport({ vaultId: "vault-1", name: "Letters" });
    // Both requests depend wholly on the vaults: one names nothing else, the other names every
    // category. Since all would stay, nobody has to be asked.
    for (const categories of [["vaults"], CLEAR_DATA_CATEGORIES]) {
      expect(await ask(Channel.CLEAR_USER_DATA, { categories })).toEqual(refusal);
    }
    expect(isQuitAgreed).not.toHaveBeenCalled();
    // With the export over, the vaults could go, so the question is due again. It is answered with
    // no, and the cleaner is not reached.
    end();
    expect(await ask(Channel.CLEAR_USER_DATA, { categories: ["vaults"] })).toMatchObject({
      isDeclined: true,
    });
  });

  it("never answers a success when it could not run", async () => {
    // A null payload must not throw while its categories are read. No cleaner is bound either, so
    // the answer comes from the handler's catch, without isDeclined.
    expect(await ask(Channel.CLEAR_USER_DATA, null)).toEqual({ success: false, results: {} });
  });
});

describe("updates", () => {
  // No update subsystem is bound and the desktop counts as not packaged, which together make the
  // development case. Of the four requests only the check raises a toast, hence the count of one
  // at the end.
  it("are none without an updater", async () => {
    expect(await ask(Channel.CHECK_FOR_UPDATES)).toMatchObject({ status: "dev-mode" });
    expect(toasts()).toEqual([expect.stringContaining("not available in development mode")]);
    expect(await ask(Channel.GET_UPDATE_STATUS)).toEqual({ phase: "idle" });
    expect(await ask(Channel.GET_PENDING_UPDATE)).toEqual({ hasPendingUpdate: false });
    expect(await ask(Channel.APPLY_UPDATE)).toEqual({ status: "no-update" });
    expect(toasts()).toHaveLength(1);
  });

  it("are installed once the window has its answer", async () => {
    vi.useFakeTimers();
    const applyUpdate = vi.fn();
    const getPendingUpdate = () => ({ version: "2.0.0", downloadedAt: new Date(0) });
    // Fails on purpose: the last assertion expects the handler to turn this rejection into an
    // answer with an error status.
    const checkManually = async () => Promise.reject(new Error("offline"));
    const updateCheckService = { applyUpdate, getPendingUpdate, checkManually, getUpdateStatus: vi.fn() };
    desktop.bind(ServiceTokens.AutoUpdateSubsystem, { updateCheckService });
    expect(await ask(Channel.GET_PENDING_UPDATE)).toEqual({
      hasPendingUpdate: true,
      version: "2.0.0",
      downloadedAt: "1970-01-01T00:00:00.000Z",
    });
    expect(await ask(Channel.APPLY_UPDATE)).toEqual({ status: "restarting" });
    // The answer is already there while the installation still waits for its delay.
    expect(applyUpdate).not.toHaveBeenCalled();
    vi.advanceTimersByTime(500);
    expect(applyUpdate).toHaveBeenCalledOnce();
    expect(await ask(Channel.CHECK_FOR_UPDATES)).toMatchObject({ status: "error", error: "offline" });
  });
});

// Starts the utility handlers beside the system handlers on the same desktop. The fake application
// has no shell version, which shows the fallback.
it("tells how the main process fares", async () => {
  desktop.start(SystemUtilityHandlers);
  expect(await ask(Channel.SYSTEM_STATUS)).toMatchObject({
    status: true,
    data: { isOnline: true, memoryUsage: { rss: expect.any(Number) }, shellVersion: "unknown" },
  });
  expect(await ask(Channel.GET_PROCESS_INFO)).toMatchObject({ status: true, data: { pid: process.pid } });
  expect(await ask(Channel.DATABASE_STATS, { any: 1 })).toMatchObject({ status: false, data: null });
});
