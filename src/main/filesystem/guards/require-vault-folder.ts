import { stat } from "node:fs/promises";
import { hasErrorCode } from "../../libs/has-error-code.ts";

/** Fails, with advice for people, when a vault's data folder is gone, as it is while its drive is unplugged. */
export async function requireVaultFolder(path: string): Promise<void> {
  await stat(path).catch((error) => {
    if (!hasErrorCode(error, "ENOENT")) throw error;
    const advice = "If it is on a drive, connect the drive and try again.";
    throw new Error(`The vault's folder is no longer there: ${path}. ${advice}`, { cause: error });
  });
}
