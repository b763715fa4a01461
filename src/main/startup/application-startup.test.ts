import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import type { Shell } from "../../shell/api/shell.ts";
import { FakeWindow } from "../window/testing/fake-window.ts";
import type { InfrastructureHooks } from "./steps/infrastructure-init-step.ts";

const hooks = vi.hoisted(() => ({
  bootstrapInfrastructure: vi.fn(),
  bindInfrastructure: vi.fn(),
  setupDatabases: vi.fn(),
  setupSubsystemEnvironment: vi.fn(),
  registerGlobalShortcuts: vi.fn(),
  setupIpcInvokeChannels: vi.fn(),
}));
const migrate = vi.hoisted(() => vi.fn());

vi.mock("./core/infrastructure-hooks.ts", () => ({
  infrastructureHooks: hooks satisfies InfrastructureHooks,
}));
vi.mock("./migration/migration-pipeline-step.ts", () => ({
  MigrationPipelineStep: class {
    static readonly config = {};
    readonly id = "migration-pipeline";
    readonly run = migrate;
  },
}));
// The pauses before further attempts.
vi.mock("node:timers/promises", () => ({ setTimeout: async () => {} }));
const pause = vi.hoisted(() => vi.fn());
vi.mock("../libs/wait.ts", () => ({ wait: pause }));

// Each test loads most of the application anew.
vi.setConfig({ testTimeout: 20_000 });

const QUIT_BUTTON = 2;
const application = { name: "Kestrune", getAppPath: () => "/app", hasLock: vi.fn(), quit: vi.fn() };
const messageBox = vi.fn<(options: { detail: string }) => Promise<number>>();
const openSplash = vi.fn();
const windows = { getWindow: vi.fn(), createWindow: vi.fn(), initialize: vi.fn(), cleanup: vi.fn() };
const events = {
  setWindow: vi.fn(),
  registerHandler: vi.fn(),
  getHandlers: vi.fn(),
  emit: vi.fn(),
  cleanup: vi.fn(),
};
const links = { setWindow: vi.fn(), setup: vi.fn(), cleanup: vi.fn() };

// Loading it all for the first time takes longer than a test may.
beforeAll(() => import("./application-startup.ts"), 60_000);
beforeEach(() => {
  vi.resetAllMocks();
  vi.spyOn(process.stdout, "write").mockReturnValue(true);
  application.hasLock.mockReturnValue(true);
  events.getHandlers.mockReturnValue(new Set());
  messageBox.mockResolvedValue(QUIT_BUTTON);
  hooks.bootstrapInfrastructure.mockResolvedValue({});
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  vi.resetModules();
});

/** There is one start in a process: each test gets modules of its own. */
async function prepare() {
  const { tempFolder } = await import("../libs/testing/temp-folder.ts");
  const { providePlatformShell } = await import("../core/platform/platform-shell.ts");
  const { DIContainer } = await import("../core/container/di-container.ts");
  const { ServiceTokens } = await import("../core/container/service-tokens.ts");
  const { initializeProcessGlobals } = await import("./steps/process-globals.ts");
  const { ApplicationStartup } = await import("./application-startup.ts");
  const userData = tempFolder();
  providePlatformShell({
    application: { ...application, getPath: () => userData },
    dialogs: { messageBox },
    requests: { on: vi.fn() },
    windows: { create: openSplash },
    whenOpen: async () => {},
    schemes: { handle: vi.fn(), isHandled: () => true },
  } as unknown as Shell);
  await initializeProcessGlobals();
  const markStartupComplete = vi.fn();
  const container = DIContainer.getInstance();
  container.bind(ServiceTokens.AppLifecycleHandler, { markStartupComplete } as never, { type: "singleton" });
  const startup = new ApplicationStartup(events as never, windows as never, links as never);
  return { ApplicationStartup, startup, markStartupComplete };
}

async function startToTheEnd() {
  const { startup, markStartupComplete } = await prepare();
  startup.initialize();
  const hasEnded = () => markStartupComplete.mock.calls.length + application.quit.mock.calls.length > 0;
  await vi.waitFor(() => expect(hasEnded()).toBe(true), { interval: 1, timeout: 10_000 });
  return { startup, isComplete: markStartupComplete.mock.calls.length === 1 };
}

describe("the start", () => {
  it("opens the main window once everything behind it stands", async () => {
    windows.createWindow.mockImplementation(async () => {
      expect(hooks.setupSubsystemEnvironment).toHaveBeenCalled();
      expect(migrate).toHaveBeenCalled();
    });
    const { startup, isComplete } = await startToTheEnd();
    expect(isComplete).toBe(true);
    expect(startup.appState.isReady).toBe(true);
    expect(windows.createWindow).toHaveBeenCalledTimes(1);
    expect(messageBox).not.toHaveBeenCalled();
  });

  it("shows its progress to people only", async () => {
    const splash = new FakeWindow({});
    const run = vi.spyOn(splash.page, "run");
    openSplash.mockResolvedValue(splash);
    // Long enough for the splash window to open.
    hooks.setupDatabases.mockImplementation(() => vi.waitFor(() => expect(splash.isShown).toBe(true)));
    vi.stubEnv("NODE_ENV", "production");
    vi.stubEnv("CI", "");
    await startToTheEnd();
    expect(run).toHaveBeenLastCalledWith(expect.stringContaining("Creating main window"));
    expect(splash.isDestroyed()).toBe(true);

    vi.resetModules();
    hooks.setupDatabases.mockReset();
    vi.stubEnv("CI", "1");
    await startToTheEnd();
    expect(openSplash).toHaveBeenCalledTimes(1);
  });

  it("is tried a second time after a trouble that may pass, without doing anything twice", async () => {
    for (let attempt = 0; attempt < 3; attempt += 1) {
      hooks.setupDatabases.mockRejectedValueOnce(new Error("SQLITE_BUSY: database is locked"));
    }
    const { isComplete } = await startToTheEnd();
    expect(isComplete).toBe(true);
    expect(hooks.setupDatabases).toHaveBeenCalledTimes(4);
    expect(hooks.bootstrapInfrastructure).toHaveBeenCalledTimes(1);
    expect(hooks.bindInfrastructure).toHaveBeenCalledTimes(1);
    expect(messageBox).not.toHaveBeenCalled();
  });

  it("ends with an explanation when the second time fails too", async () => {
    hooks.bootstrapInfrastructure.mockRejectedValue(new Error("ENOSPC: no space left"));
    const { isComplete } = await startToTheEnd();
    expect(isComplete).toBe(false);
    expect(hooks.bootstrapInfrastructure).toHaveBeenCalledTimes(6);
    expect(messageBox).toHaveBeenCalledExactlyOnceWith(
      expect.objectContaining({ detail: expect.stringContaining("ENOSPC: no space left") }),
    );
  });

  it("ends with an explanation after a failure that would only come again", async () => {
    migrate.mockRejectedValue(new Error("SQLITE_CORRUPT: malformed"));
    await startToTheEnd();
    await vi.waitFor(() => expect(events.cleanup).toHaveBeenCalled());
    expect(migrate).toHaveBeenCalledTimes(1);
    expect(windows.createWindow).not.toHaveBeenCalled();
    expect(messageBox.mock.calls[0]![0].detail).toBe(
      "Database operation failed. The application may need to be restarted.\n\n" +
        "Technical details: SQLITE_CORRUPT: malformed\nStep: migration-pipeline",
    );
  });

  it("comes to nothing more once the user quits, be it by the answer to a failure or between two runs", async () => {
    const { startup } = await prepare();
    application.quit.mockImplementation(() => setImmediate(() => void startup.stop()));
    migrate.mockRejectedValue(new Error("SQLITE_CORRUPT: malformed"));
    startup.initialize();
    await vi.waitFor(() => expect(application.quit).toHaveBeenCalledTimes(2));
    expect(messageBox).toHaveBeenCalledTimes(1);

    vi.resetModules();
    hooks.bootstrapInfrastructure.mockReset().mockRejectedValue(new Error("SQLITE_BUSY: locked"));
    const { startup: next } = await prepare();
    pause.mockImplementation(() => next.stop());
    next.initialize();
    await vi.waitFor(() => expect(pause).toHaveBeenCalled());
    await new Promise(setImmediate);
    expect(hooks.bootstrapInfrastructure).toHaveBeenCalledTimes(3);
  });

  it("is left to the application that runs already", async () => {
    application.hasLock.mockReturnValue(false);
    const { startup } = await prepare();
    startup.initialize();
    expect(application.quit).toHaveBeenCalledTimes(1);
    expect(hooks.bootstrapInfrastructure).not.toHaveBeenCalled();
  });
});

it("knows which troubles may pass", async () => {
  const { ApplicationStartup, startup } = await prepare();
  expect(new ApplicationStartup(events as never, windows as never, links as never)).toBe(startup);
  expect(ApplicationStartup.getInstance()).toBe(startup);
  const troubles: [unknown, boolean][] = [
    [{ severity: "recoverable", message: "broken" }, true],
    [{ severity: "degraded", message: "broken" }, true],
    [{ severity: "fatal", message: "SQLITE_BUSY" }, false],
    [{ severity: "ignorable", message: "SQLITE_BUSY" }, false],
    [new Error("Permission Denied"), true],
    [new Error("connect ECONNREFUSED 127.0.0.1"), true],
    [new Error("ENOENT: no such file"), false],
    ["sqlite_locked", true],
    [undefined, false],
  ];
  for (const [error, mayPass] of troubles) expect(startup.canRecover(error), String(error)).toBe(mayPass);
});
