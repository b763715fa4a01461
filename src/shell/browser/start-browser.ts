import { statfs } from "node:fs/promises";
import { tmpdir } from "node:os";
import type { NamedLogger } from "../../main/core/logging/named-logger.ts";
import { BrowserProcess, type BrowserProcessOptions, launchFailed } from "./browser-process.ts";
import { BrowserStartError } from "./browser-start-error.ts";
import { HelperExtension } from "./helper-extension.ts";

/** The browser with the helper that it can't do without. */
export interface StartedBrowser {
  readonly browser: BrowserProcess;
  readonly helper: HelperExtension;
}

export interface BrowserStartOptions extends BrowserProcessOptions {
  readonly logger: NamedLogger;
  /** Hears of a start that failed and is tried once more. */
  readonly onFailedTry?: (error: BrowserStartError) => void;
}

/** Below this the browser can't even note what it has been told. */
const LEAST_FREE_BYTES = 200_000;
const FULL_DISK_PATIENCE_MS = 5_000;

/** On a busy machine a browser may fail to come up and do well the next time. Rejects with a `BrowserStartError`. */
export async function startBrowser(options: BrowserStartOptions): Promise<StartedBrowser> {
  try {
    return await start(options);
  } catch (error) {
    if (!(error instanceof BrowserStartError) || !error.mayPass) throw error;
    options.onFailedTry?.(error);
    return start(options);
  }
}

async function start(options: BrowserStartOptions): Promise<StartedBrowser> {
  const folders = [options.userDataFolder, tmpdir()];
  try {
    const browser = await BrowserProcess.start(options);
    return { browser, helper: await equip(browser, options.logger, folders) };
  } catch (error) {
    const fullFolder = await findFullDisk(folders);
    throw fullFolder === undefined ? error : diskFull(fullFolder, error);
  }
}

async function equip(
  browser: BrowserProcess,
  logger: NamedLogger,
  folders: readonly string[],
): Promise<HelperExtension> {
  const { promise: hopeless, reject } = Promise.withResolvers<never>();
  // A browser that can't write says nothing and lets us wait.
  const timer = setTimeout(async () => {
    if (await findFullDisk(folders)) reject(new Error("The helper did not start, and the disk is full."));
  }, FULL_DISK_PATIENCE_MS);
  try {
    return await Promise.race([HelperExtension.install(browser, logger), hopeless]);
  } catch (error) {
    await browser.close();
    throw error instanceof BrowserStartError ? error : launchFailed(browser.output, error);
  } finally {
    clearTimeout(timer);
  }
}

async function findFullDisk(folders: readonly string[]): Promise<string | undefined> {
  for (const folder of folders) {
    const disk = await statfs(folder).catch(() => undefined);
    if (disk && disk.bavail * disk.bsize < LEAST_FREE_BYTES) return folder;
  }
  return undefined;
}

function diskFull(folder: string, cause: unknown): BrowserStartError {
  return new BrowserStartError(
    "disk-full",
    `The disk that holds "${folder}" is full. Free some space and start Kestrune again: your data is still there.`,
    cause,
  );
}
