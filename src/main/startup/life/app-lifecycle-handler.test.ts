import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { AppGlobalEvent } from "../../../../shared/channels/app-global.ts";
import { WindowEventType } from "../../../../shared/channels/window.ts";
import type { ApplicationNotices } from "../../../shell/api/application.ts";
import type { Cancellable } from "../../../shell/api/notice.ts";
import type { Shell } from "../../../shell/api/shell.ts";
import type { ShellWindow } from "../../../shell/api/window.ts";
import { cancellable } from "../../../shell/notices/cancellable.ts";
import { NoticeHub } from "../../../shell/notices/notice-hub.ts";
import type { EventManager } from "../../core/events/event-manager.ts";
import type { WindowManager } from "../../window/window-manager.ts";

const LINK = "kestrune://vault/vault-1/block/7";

let notices: NoticeHub<ApplicationNotices>;
let signals: string[];
const emit = vi.fn();
const quit = vi.fn();
const exit = vi.fn();
const refuseLaunches = vi.fn();
const messageBox = vi.fn<(question: { message: string }) => Promise<number>>();
const handleProtocolRequest = vi.fn<(url: string) => Promise<void>>();
const window = {
  dropCloseHandlers: vi.fn(),
  close: vi.fn(),
  isMinimized: () => true,
  restore: vi.fn(),
  focus: vi.fn(),
  isDestroyed: () => false,
  on: vi.fn<(name: "close", listener: (notice: Cancellable) => void) => void>(),
};
const windows = {
  getOrCreateWindow: vi.fn<(name: string) => Promise<unknown>>(),
  persistAllWindowStates: vi.fn(),
  getAllWindows: () => new Map([["main", window]]),
  getFocusedWindow: () => window,
  onWindowBuilt: (listener: (name: string, built: typeof window) => void) => listener("main", window),
};

// Loading it all for the first time takes longer than a test may.
beforeAll(() => import("./app-lifecycle-handler.ts"), 60_000);
beforeEach(() => {
  vi.clearAllMocks();
  handleProtocolRequest.mockResolvedValue();
  windows.getOrCreateWindow.mockResolvedValue(window);
  notices = new NoticeHub();
  signals = [];
});
afterEach(() => vi.resetModules());

/** There is one handler and one shutdown in a process: each test gets modules of its own. */
async function start({ isReady = true } = {}) {
  const { providePlatformShell } = await import("../../core/platform/platform-shell.ts");
  const { DIContainer } = await import("../../core/container/di-container.ts");
  const { ServiceTokens } = await import("../../core/container/service-tokens.ts");
  const { AppLifecycleHandler } = await import("./app-lifecycle-handler.ts");
  const application = { on: notices.on, isReady: () => isReady, quit, exit, refuseLaunches };
  providePlatformShell({ application, dialogs: { messageBox } } as unknown as Shell);
  const container = DIContainer.getInstance();
  container.bind(ServiceTokens.ProtocolManager, { handleProtocolRequest } as never, { type: "singleton" });
  const events = { emit, emitGlobal: (name: string) => signals.push(name) } as unknown as EventManager;
  const handler = new AppLifecycleHandler(events, windows as unknown as WindowManager);
  handler.initialize();
  return { handler, container, ServiceTokens };
}

function ask(name: "quit-request" | "quit-pending"): boolean {
  const notice = cancellable();
  notices.emit(name, notice);
  return !notice.cancelled;
}

it("starts the core when the desktop is ready, also when it has been for long", async () => {
  await start({ isReady: false });
  expect(signals).toEqual([]);
  notices.emit("ready", undefined);
  expect(signals).toEqual([AppGlobalEvent.INITIALIZE_CORE]);
  vi.resetModules();
  await start();
  expect(signals).toHaveLength(2);
});

it("holds every quit back until all has stopped, and prepares once", async () => {
  const { handler } = await start();
  expect(ask("quit-request")).toBe(false);
  expect(ask("quit-request")).toBe(false);
  expect(ask("quit-pending")).toBe(false);
  expect(handler.isQuitting()).toBe(true);
  await vi.waitFor(() => expect(quit).toHaveBeenCalled());
  expect(window.dropCloseHandlers).toHaveBeenCalled();
  expect(window.close).toHaveBeenCalled();
  expect(windows.persistAllWindowStates).toHaveBeenCalledOnce();
  expect(refuseLaunches).toHaveBeenCalledOnce();
  expect(signals.filter((name) => name === AppGlobalEvent.APP_QUITTING)).toHaveLength(1);
  expect(ask("quit-request")).toBe(true);
  expect(ask("quit-pending")).toBe(true);
});

const KEEP_RUNNING = 0;
const QUIT = 1;
const noRebuild = { listRebuiltVaults: () => [] };

function bind(started: Awaited<ReturnType<typeof start>>, names: readonly string[], vaults: object): void {
  const { container, ServiceTokens } = started;
  const imports = { listUnfinishedNames: () => names };
  container.bind(ServiceTokens.ImportV2Subsystem, imports as never, { type: "singleton" });
  container.bind(ServiceTokens.VaultSubsystem, vaults as never, { type: "singleton" });
}

it("quits at the user's key or button, once they agree where that cuts off work", async () => {
  const names = ["Mail"];
  const started = await start();
  bind(started, names, noRebuild);
  const pressQuitKey = () => {
    const wish = cancellable({ window: window as unknown as ShellWindow });
    notices.emit("quit-wish", wish);
    return !wish.cancelled;
  };
  messageBox.mockResolvedValueOnce(KEEP_RUNNING).mockResolvedValueOnce(QUIT);
  expect(pressQuitKey()).toBe(false);
  await vi.waitFor(() => expect(messageBox).toHaveBeenCalledOnce());
  await new Promise(setImmediate);
  expect(quit).not.toHaveBeenCalled();
  expect(pressQuitKey()).toBe(false);
  await vi.waitFor(() => expect(quit).toHaveBeenCalledOnce());
  messageBox.mockResolvedValueOnce(KEEP_RUNNING);
  started.handler.quit();
  await vi.waitFor(() => expect(messageBox).toHaveBeenCalledTimes(3));
  await new Promise(setImmediate);
  expect(quit).toHaveBeenCalledOnce();
  names.pop();
  expect(pressQuitKey()).toBe(true);
  started.handler.quit();
  expect(quit).toHaveBeenCalledTimes(2);
});

describe.skipIf(process.platform === "darwin")("The last window that is closed", () => {
  function close(): boolean {
    const notice = cancellable();
    window.on.mock.lastCall![1](notice);
    return !notice.cancelled;
  }

  it("stays until the user agrees that work is cut off, and asks once at a time", async () => {
    bind(await start(), ["Mail"], noRebuild);
    messageBox.mockResolvedValueOnce(KEEP_RUNNING).mockResolvedValueOnce(QUIT);
    expect([close(), close()]).toEqual([false, false]);
    await vi.waitFor(() => expect(messageBox).toHaveBeenCalledOnce());
    const message = "The import of “Mail” is still running. If you quit now, it has to begin again.";
    expect(messageBox.mock.lastCall![0]).toMatchObject({ message, buttons: ["Keep running", "Quit"] });
    await new Promise(setImmediate);
    expect(window.close).not.toHaveBeenCalled();
    window.close.mockImplementationOnce(close);
    expect(close()).toBe(false);
    await vi.waitFor(() => expect(window.close).toHaveReturnedWith(true));
  });

  it.each([
    [["Mail"], "The import of “Mail” and the rebuild of “Letters” are still running."],
    [["Mail", "Notes"], "The import of “Mail” and 2 other tasks are still running."],
  ])("names what is cut off besides %j", async (names, beginning) => {
    const getVaultService = () => ({ getVault: async () => ({ name: "Letters" }) });
    bind(await start(), names, { listRebuiltVaults: () => ["vault-1"], getVaultService });
    messageBox.mockResolvedValue(KEEP_RUNNING);
    close();
    await vi.waitFor(() => expect(messageBox).toHaveBeenCalledOnce());
    const message = `${beginning} If you quit now, they have to begin again.`;
    expect(messageBox.mock.lastCall![0]).toMatchObject({ message });
  });

  it.each([
    [
      "DatastoreSubsystem",
      { listUnfinishedRewinds: () => [Promise.resolve("Mail")] },
      "return of “Mail” to an earlier state",
    ],
    [
      "ContextPackageSubsystem",
      { getService: () => ({ listUnfinishedTitles: () => ["Taxes"] }) },
      "packing of “Taxes”",
    ],
    [
      "ExternalAgentRuntimeSubsystem",
      { listAnsweringPrograms: () => ["Claude Code"] },
      "answer of “Claude Code”",
    ],
    ["ActionWorkRuntime", { listQueuedActions: () => ["augment.translate"] }, "translation"],
    ["ActionWorkRuntime", { listQueuedActions: () => ["augment.summarize.remote"] }, "summary"],
  ] as const)("names what the %s would lose", async (token, subsystem, work) => {
    const { container, ServiceTokens } = await start();
    container.bind(ServiceTokens[token] as never, subsystem as never, { type: "singleton" });
    messageBox.mockResolvedValue(KEEP_RUNNING);
    expect(close()).toBe(false);
    await vi.waitFor(() => expect(messageBox).toHaveBeenCalledOnce());
    const message = `The ${work} is still running. If you quit now, it has to begin again.`;
    expect(messageBox.mock.lastCall![0]).toMatchObject({ message });
  });

  it("closes at once while nothing runs, and when the system has ended the application", async () => {
    const names: string[] = [];
    bind(await start(), names, noRebuild);
    expect(close()).toBe(true);
    names.push("Mail");
    ask("quit-request");
    expect(close()).toBe(true);
    expect(messageBox).not.toHaveBeenCalled();
  });
});

it("leaves the end to who has a way of its own for it, once", async () => {
  await start();
  const { setQuitIntent } = await import("./quit-intent.ts");
  const resume = vi.fn();
  setQuitIntent({ kind: "install-update", resume });
  ask("quit-request");
  await vi.waitFor(() => expect(resume).toHaveBeenCalledOnce());
  expect(window.close).not.toHaveBeenCalled();
  expect(quit).not.toHaveBeenCalled();
});

it("ends at once, with a failure, when something can't be stopped", async () => {
  const { container, ServiceTokens } = await start();
  const shutdown = () => Promise.reject(new Error("stuck"));
  container.bind(ServiceTokens.DatastoreSubsystem, { shutdown } as never, { type: "singleton" });
  ask("quit-request");
  await vi.waitFor(() => expect(exit).toHaveBeenCalledWith(1));
  expect(window.close).not.toHaveBeenCalled();
});

it("brings the main window back once the start is over, and tries twice", async () => {
  const { handler } = await start();
  notices.emit("activation", undefined);
  expect(windows.getOrCreateWindow).not.toHaveBeenCalled();
  handler.markStartupComplete();
  windows.getOrCreateWindow.mockRejectedValue(new Error("no browser"));
  notices.emit("activation", undefined);
  await vi.waitFor(() => expect(windows.getOrCreateWindow.mock.calls).toEqual([["main"], ["main"]]));
});

it("follows the first link of a later start and comes to the front", async () => {
  await start();
  const launch = (...given: string[]) =>
    notices.emit("another-instance", { arguments: ["kestrune", ...given], workingDirectory: "/" });
  launch("--flag", "KESTRUNE://search", LINK, "kestrune://search");
  expect(window.restore).toHaveBeenCalledOnce();
  expect(window.focus).toHaveBeenCalledOnce();
  expect(handleProtocolRequest.mock.calls).toEqual([[LINK]]);
  await vi.waitFor(() =>
    expect(emit).toHaveBeenCalledExactlyOnceWith(
      expect.objectContaining({ type: WindowEventType.DEEP_LINK_RECEIVED, data: { url: LINK } }),
    ),
  );
  handleProtocolRequest.mockRejectedValue(new Error("unreadable"));
  launch(LINK);
  await new Promise(setImmediate);
  expect(emit).toHaveBeenCalledOnce();
});
