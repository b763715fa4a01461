import { stat } from "node:fs/promises";
import { hasErrorCode } from "../../libs/has-error-code.ts";

/** Fails, with advice for people, when a vault's data folder is gone, as it is while its drive is unplugged. */
export async function requireFolder(path: string): Promise<void> {
  if (!(await isFolder(path))) throw missingFolder(path);
}

export async function isFolder(path: string): Promise<boolean> {
  try {
    return (await stat(path)).isDirectory();
  } catch (error) {
    if (hasErrorCode(error, "EACCES", "EPERM")) throw error;
    return false;
  }
}

export function missingFolder(path: string): Error {
  const advice = "If it is on a drive or encrypted, connect or unlock it and try again.";
  return new Error(`The vault's folder is no longer there: ${path}. ${advice}`);
}
