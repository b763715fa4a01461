import { access } from "node:fs/promises";
import { basename } from "node:path";
import { canOpenAddress } from "../../../../shared/can-open-address.ts";
import { describeMissingPath } from "../../../../shared/missing-path.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { openWithOsCommand } from "./open-with-os-command.ts";
import { type OpenMethod, runOpenMethods, type ShellOpenResult } from "./run-open-methods.ts";

const OPEN_METHODS: readonly OpenMethod[] = [
  {
    name: "desktop-shell",
    async execute(path) {
      const refusal = await getPlatformShell().openers.openPath(path);
      if (refusal) throw new Error(refusal);
    },
  },
  { name: "os-command", execute: openWithOsCommand },
];

export async function openFileWithDefaultApp(path: string): Promise<ShellOpenResult> {
  return openExisting(path);
}

/** The file manager is what folders open with. */
export async function openFolderInFileManager(path: string): Promise<ShellOpenResult> {
  return openExisting(path);
}

// A program that gets a missing path fails as if there were no program for it.
async function openExisting(path: string): Promise<ShellOpenResult> {
  if (await isMissing(path)) return { success: false, error: describeMissing(path), attemptsLog: [] };
  return runOpenMethods(path, OPEN_METHODS);
}

export async function revealInFileManager(path: string): Promise<void> {
  if (await isMissing(path)) throw new Error(describeMissing(path));
  getPlatformShell().openers.showInFolder(path);
}

export async function openUrlInBrowser(url: string): Promise<void> {
  const protocol = URL.parse(url)?.protocol;
  if (!protocol) throw new Error("This is no valid address");
  if (!canOpenAddress(url)) throw new Error(`Addresses with "${protocol}" are not opened`);
  await getPlatformShell().openers.openExternal(url);
}

/** Whatever else is wrong with a path, the system's own programs may still cope with it. */
function isMissing(path: string): Promise<boolean> {
  return access(path).then(
    () => false,
    ({ code }: NodeJS.ErrnoException) => code === "ENOENT" || code === "ENOTDIR",
  );
}

const describeMissing = (path: string): string => describeMissingPath(basename(path) || path, path);
