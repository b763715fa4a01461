import { readlinkSync, realpathSync } from "node:fs";
import { readlink, realpath } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { hasErrorCode } from "../../libs/has-error-code.ts";

/** Where a path leads with every link followed, whether or not its last parts exist yet. */
export async function realLocation(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    if (!hasErrorCode(error, "ENOENT", "ENOTDIR") || dirname(path) === path) throw error;
  }
  const parent = await realLocation(dirname(path));
  // Writing through a link whose target is missing creates the target.
  const target = await readlink(path).catch(() => undefined);
  return target === undefined ? join(parent, basename(path)) : realLocation(resolve(parent, target));
}

/** The same for a place that may be on a drive which is away or locked: then nobody can tell more than its name. */
export function presumedLocation(path: string): Promise<string> {
  return realLocation(path).catch(() => path);
}

/** Where an entry itself lies: links are followed up to its folder, but not the entry if it is one. */
export async function realEntryLocation(path: string): Promise<string> {
  // With a separator at the end, the system follows a link there too.
  if (/[\\/]$/.test(path)) return realLocation(path);
  return join(await realFolderLocation(dirname(path)), basename(path));
}

const pendingLooks = new Map<string, Promise<string>>();

/** As `realLocation`, but operations on many entries of a folder that run together share one look at it. */
export function realFolderLocation(folder: string): Promise<string> {
  const pending = pendingLooks.get(folder);
  if (pending) return pending;
  // Whoever comes while its answer is being used acts on it no later than those who waited for it.
  const look = realLocation(folder).finally(() => setImmediate(() => pendingLooks.delete(folder)));
  pendingLooks.set(folder, look);
  return look;
}

/** As `realLocation`, for worker threads: there it takes a tenth of the time and holds up nobody. */
export function realLocationSync(path: string): string {
  try {
    return realpathSync.native(path);
  } catch (error) {
    if (!hasErrorCode(error, "ENOENT", "ENOTDIR") || dirname(path) === path) throw error;
  }
  const parent = realLocationSync(dirname(path));
  const target = linkTargetSync(path);
  return target === undefined ? join(parent, basename(path)) : realLocationSync(resolve(parent, target));
}

export function realEntryLocationSync(path: string): string {
  if (/[\\/]$/.test(path)) return realLocationSync(path);
  return join(realLocationSync(dirname(path)), basename(path));
}

function linkTargetSync(path: string): string | undefined {
  try {
    return readlinkSync(path);
  } catch {
    return undefined;
  }
}
