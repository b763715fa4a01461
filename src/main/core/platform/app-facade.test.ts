import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { Shell } from "../../../shell/api/shell.ts";

let facade: typeof import("./app-facade.ts");
let paths: typeof import("./common-user-path.ts");
const getPath = vi.fn((name: string) => `/desktop/x/../${name}`);

beforeEach(async () => {
  vi.resetModules();
  getPath.mockClear();
  facade = await import("./app-facade.ts");
  paths = await import("./common-user-path.ts");
  const { providePlatformShell } = await import("./platform-shell.ts");
  const application = { name: "Kestrune", isPackaged: true, getAppPath: () => "/app", getPath };
  providePlatformShell({ application } as unknown as Shell);
});

afterEach(() => vi.unstubAllEnvs());

describe("the application's facade", () => {
  it("reads the desktop's folders once and refuses unknown ones", async () => {
    expect(() => facade.getAppFacade()).toThrow("Facade has not been initialized yet.");
    expect((await facade.initializeAppFacade()).source).toBe("main");
    expect((await facade.initializeAppFacade()).source).toBe("cache");
    expect(getPath).toHaveBeenCalledTimes(facade.APP_PATH_NAMES.length);
    expect(() => facade.getAppFacade().app.getPath("recent" as "temp")).toThrow("Invalid path name provided");
  });

  it("reaches a worker as plain data", async () => {
    expect(() => facade.createWorkerFacadeConfig()).toThrow(facade.FACADE_ERRORS.WORKER_NO_CONFIG);
    await facade.initializeAppFacade();
    const { app } = structuredClone(facade.createWorkerFacadeConfig());
    expect(facade.createAppFacade(app).getPath("music")).toBe("/desktop/x/../music");
  });

  it("can't be built in a worker", async () => {
    const module = JSON.stringify(join(import.meta.dirname, "app-facade.ts"));
    const program = `import(${module}).then((facade) => facade.initializeAppFacade()).catch((error) =>
      require("node:worker_threads").parentPort.postMessage(error.message));`;
    const worker = new Worker(program, { eval: true });
    const message = await new Promise((resolve) => worker.once("message", resolve));
    expect(message).toBe("Cannot create app facade in worker thread without config");
  });
});

describe("getCommonUserPath", () => {
  it.each([
    ["kestruneUserData", [], "/desktop/userData"],
    ["help", [], "/desktop/userData/config/help"],
    ["help", ["a", "b"], "/desktop/userData/config/help/a/b"],
    ["config", ["ignored"], "/desktop/userData/config"],
    ["mergedData", [], "/desktop/userData/config/merge"],
    ["jobs.db", [], "/desktop/userData/config/database/jobs.db"],
    ["telemetry", [], "/desktop/userData/config/logs/telemetry"],
  ] as const)("puts %s with %j at %s", async (type, segments, path) => {
    await facade.initializeAppFacade();
    expect(paths.getCommonUserPath(type as "help", ...segments)).toBe(path);
  });

  it("refuses other types", () => {
    expect(() => paths.getCommonUserPath("cache" as "temp")).toThrow('Unknown "type" => "cache"');
  });

  it("uses fixed folders in the test harness", () => {
    vi.stubEnv("TEST_HARNESS", "true");
    expect(paths.getCommonUserPath("logs")).toBe(join(process.cwd(), "test-harness/data/config/logs"));
    expect(facade.createWorkerFacadeConfig().app.paths.temp).toBe("/tmp/test-temp");
  });
});
