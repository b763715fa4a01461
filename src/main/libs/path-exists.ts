import { stat } from "node:fs/promises";
import { hasErrorCode } from "./has-error-code.ts";

/** Whether there is a file or folder. Throws when that can't be told, as for want of a right. */
export async function pathExists(path: string): Promise<boolean> {
  try {
    await stat(path);
    return true;
  } catch (error) {
    if (hasErrorCode(error, "ENOENT")) return false;
    throw error;
  }
}
