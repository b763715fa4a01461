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

/** Where an entry itself lies: links are followed up to its folder, but not the entry if it is one. */
export async function realEntryLocation(path: string): Promise<string> {
  // With a separator at the end, the system follows a link there too.
  if (/[\\/]$/.test(path)) return realLocation(path);
  return join(await realLocation(dirname(path)), basename(path));
}
