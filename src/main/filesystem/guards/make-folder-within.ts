import { mkdir } from "node:fs/promises";
import { dirname, relative } from "node:path";
import { hasErrorCode } from "../../libs/has-error-code.ts";
import { requireFolder } from "./require-folder.ts";

/**
 * Creates a folder of a vault with those between it and the outer one, but never the outer one itself: when a drive is
 * pulled out, its vault would come back as an empty folder on another one, and hide the real one later.
 */
export async function makeFolderWithin(outer: string, folder: string): Promise<void> {
  if (relative(outer, folder) === "") return requireFolder(outer);
  // Mostly it is there already.
  if (await makeFolder(folder)) return;
  await makeFolderWithin(outer, dirname(folder));
  if (!(await makeFolder(folder))) await requireFolder(outer);
}

/** False when its parent is missing. */
async function makeFolder(path: string): Promise<boolean> {
  try {
    // The outer one may lie where other accounts can read.
    await mkdir(path, { mode: 0o700 });
  } catch (error) {
    if (hasErrorCode(error, "ENOENT")) return false;
    if (!hasErrorCode(error, "EEXIST")) throw error;
  }
  return true;
}
