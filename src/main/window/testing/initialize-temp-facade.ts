import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll } from "vitest";
import type { Shell } from "../../../shell/api/shell.ts";
import { initializeAppFacade } from "../../core/platform/app-facade.ts";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";

/** Gives all tests of a file, and the worker threads that they start, the same data folder. */
export async function initializeTempFacade(appPath = process.cwd()): Promise<string> {
  const userData = mkdtempSync(join(tmpdir(), "kestrune-data-"));
  afterAll(() => rmSync(userData, { recursive: true }));
  const application = { name: "Kestrune", getAppPath: () => appPath, getPath: () => userData };
  providePlatformShell({ application } as unknown as Shell);
  await initializeAppFacade();
  return userData;
}
