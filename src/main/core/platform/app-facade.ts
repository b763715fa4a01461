import { join } from "node:path";
import { isMainThread } from "node:worker_threads";
import { getPlatformShell } from "./platform-shell.ts";

export const APP_PATH_NAMES = [
  "home",
  "appData",
  "userData",
  "sessionData",
  "temp",
  "exe",
  "module",
  "desktop",
  "documents",
  "downloads",
  "music",
  "pictures",
  "videos",
  "logs",
  "crashDumps",
] as const;

export type AppPathName = (typeof APP_PATH_NAMES)[number];

export const FACADE_ERRORS = {
  WORKER_NO_CONFIG: "Cannot create app facade in worker thread without config",
  INVALID_PATH_NAME: "Invalid path name provided",
  FACADE_NOT_INITIALIZED:
    "Facade has not been initialized yet. getAppFacade cannot be used until initializeAppFacade has run.",
} as const;

/** Who the application is and where the desktop keeps its folders. */
export interface AppFacade {
  readonly name: string;
  readonly isPackaged: boolean;
  getAppPath(): string;
  getPath(name: AppPathName): string;
  /** Only the test harness answers it. */
  getVersion?(): string;
}

/** The facade's content as plain data, which other threads can receive. */
export interface AppFacadeConfig {
  readonly name: string;
  readonly isPackaged: boolean;
  readonly appPath: string;
  readonly paths: Readonly<Record<AppPathName, string>>;
}

export interface WorkerFacadeConfig {
  readonly app: AppFacadeConfig;
}

let cached: { readonly app: AppFacade } | undefined;

/** Reads the desktop's folders once, before any service starts. A worker thread gets them from the main part. */
export async function initializeAppFacade(
  workerConfig?: WorkerFacadeConfig,
): Promise<{ initialized: true; facade: { readonly app: AppFacade }; source: "cache" | "main" }> {
  if (cached) return { initialized: true, facade: cached, source: "cache" };
  if (isWorkerThread()) {
    if (!workerConfig) throw new Error(FACADE_ERRORS.WORKER_NO_CONFIG);
    cached = { app: createAppFacade(workerConfig.app) };
    return { initialized: true, facade: cached, source: "main" };
  }
  const { application } = getPlatformShell();
  const app = createAppFacade({
    name: application.name,
    isPackaged: application.isPackaged,
    appPath: application.getAppPath(),
    paths: everyPath((name) => application.getPath(name)),
  });
  cached = { app };
  return { initialized: true, facade: cached, source: "main" };
}

export function createAppFacade(config: AppFacadeConfig): AppFacade {
  return {
    name: config.name,
    isPackaged: config.isPackaged,
    getAppPath: () => config.appPath,
    getPath(name) {
      if (!APP_PATH_NAMES.includes(name)) throw new Error(FACADE_ERRORS.INVALID_PATH_NAME);
      return config.paths[name];
    },
  };
}

export function createWorkerFacadeConfig(): WorkerFacadeConfig {
  if (isTestHarness()) {
    const paths = everyPath((name) => `/tmp/test-${name}`);
    return { app: { name: "test-app", isPackaged: false, appPath: process.cwd(), paths } };
  }
  if (!cached) throw new Error(FACADE_ERRORS.WORKER_NO_CONFIG);
  const { app } = cached;
  return {
    app: {
      name: app.name,
      isPackaged: app.isPackaged,
      appPath: app.getAppPath(),
      paths: everyPath((name) => app.getPath(name)),
    },
  };
}

export function getAppFacade(): { readonly app: AppFacade } {
  if (cached) return cached;
  if (isTestHarness()) return { app: createTestFacade() };
  throw new Error(FACADE_ERRORS.FACADE_NOT_INITIALIZED);
}

export function isWorkerThread(): boolean {
  return !isMainThread;
}

function createTestFacade(): AppFacade {
  const dataFolder = process.env.TEST_DATA_PATH || join(process.cwd(), "test-harness/data");
  return {
    name: "test-app",
    isPackaged: false,
    getAppPath: () => process.cwd(),
    getPath: (name) => (name === "userData" ? dataFolder : join(dataFolder, name)),
    getVersion: () => "0.0.0-test",
  };
}

function isTestHarness(): boolean {
  return process.env.TEST_HARNESS === "true";
}

function everyPath(pathOf: (name: AppPathName) => string): Record<AppPathName, string> {
  return Object.fromEntries(APP_PATH_NAMES.map((name) => [name, pathOf(name)])) as Record<
    AppPathName,
    string
  >;
}
