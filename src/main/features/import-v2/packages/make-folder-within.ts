import { mkdir } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import { hasErrorCode } from "../../../libs/has-error-code.ts";

/**
 * Creates a folder with those between it and the outer one, but never the outer one itself: when a drive is pulled out,
 * its vault would come back as an empty folder on another one, and hide the real one later.
 */
export async function makeFolderWithin(outer: string, folder: string): Promise<void> {
  let path = outer;
  for (const name of relative(outer, folder).split(sep)) {
    path = join(path, name);
    await mkdir(path).catch((error) => {
      if (hasErrorCode(error, "EEXIST")) return;
      if (!hasErrorCode(error, "ENOENT")) throw error;
      const advice = "If it is on a drive, connect the drive and import again.";
      throw new Error(`The vault's folder is no longer there: ${outer}. ${advice}`, { cause: error });
    });
  }
}
