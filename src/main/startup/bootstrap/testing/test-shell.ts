import { join } from "node:path";
import type { Shell } from "../../../../shell/api/shell.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { createAppEnvironment } from "../../../core/platform/platform-environment.ts";
import { providePlatformShell } from "../../../core/platform/platform-shell.ts";
import type { BootstrapOptions } from "../bootstrap-result.ts";

// What a start logs would bury what a failing test has to say.
OTelLoggerFactory.setLogLevel("error");

/** Stands in for a desktop whose user-data folder this is. */
export function provideTestShell(appDataPath: string, parts: Partial<Shell> = {}): BootstrapOptions {
  const application = {
    name: "Kestrune",
    version: "1.0.0",
    isPackaged: false,
    getAppPath: () => process.cwd(),
    getPath: (name: string) => (name === "userData" ? appDataPath : join(appDataPath, "desktop", name)),
  };
  const system = { freeBytes: async () => Number.MAX_SAFE_INTEGER };
  providePlatformShell({ application, system, ...parts } as unknown as Shell);
  return { appDataPath, shellEnv: createAppEnvironment(application), eventBus: new CentralEventBus() };
}
