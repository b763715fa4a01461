import { constants } from "node:fs";
import { access, stat } from "node:fs/promises";

/** Fails unless the folder exists and can be read and written. */
export async function requireUsableFolder(path: string): Promise<void> {
  await access(path, constants.R_OK | constants.W_OK);
  if (!(await stat(path)).isDirectory()) throw new Error(`Not a folder: ${path}`);
}
