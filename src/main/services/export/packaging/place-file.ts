import { constants, copyFile, link, stat } from "node:fs/promises";
import type { WorkerFsApi } from "../../../filesystem/worker/worker-fs-api.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { ExportError } from "../pipeline/export-error.ts";

/** With these the next file would fail like the one before: the disk is full, or it is gone. */
const LOST_DESTINATION = ["ENOSPC", "EDQUOT", "EROFS", "EIO", "ENODEV", "ENXIO"];

/** Gives a file a second place, and its size in bytes. Never replaces what is there already. */
export async function placeFile(fsApi: WorkerFsApi, source: string, destination: string): Promise<number> {
  fsApi.validateReadable(source);
  fsApi.validateWritable(destination);
  const [from, to] = [fsApi.toPhysicalPath(source), fsApi.toPhysicalPath(destination)];
  try {
    // A link takes no time and no room, but not every disk has them, and none reaches another disk.
    await link(from, to).catch((error) => {
      if (hasErrorCode(error, "EEXIST")) throw error;
      return copyFile(from, to, constants.COPYFILE_EXCL);
    });
    return (await stat(to)).size;
  } catch (error) {
    giveUpWithoutDestination(error);
    throw error;
  }
}

/** Throws an `ExportError` when no other file would arrive either. */
export function giveUpWithoutDestination(error: unknown): void {
  if (hasErrorCode(error, ...LOST_DESTINATION)) {
    throw new ExportError(messageOf(error), "PACKAGING_FAILED", { fatal: true }, error);
  }
}
