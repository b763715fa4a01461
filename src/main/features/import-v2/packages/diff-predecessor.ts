import { open } from "node:fs/promises";
import { join } from "node:path";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { eventPackageDir } from "./event-folders.ts";
import { BLOCKS_DIFF_CSV_FILENAME } from "./event-package.ts";

/** Readers skip a line that starts so, whatever follows. */
export const BLOCKS_DIFF_CSV_SCHEMA_COMMENT = "# kestrune.blocks-diff v2 block_primary_key block_root_id";

const PREDECESSOR = /^# kestrune\.blocks-diff[^\n]* since=(\d+)\n/;
const LONGEST_COMMENT_BYTES = 256;

/**
 * The first line of a file of changes. They lead from the state of the event before, unless its package was lost: then
 * the line names the event that they begin with, or 0 when there was none left.
 */
export function describeDiff(predecessor?: number): string {
  return BLOCKS_DIFF_CSV_SCHEMA_COMMENT + (predecessor === undefined ? "" : ` since=${predecessor}`);
}

/** The event named there; nothing when the changes begin with the one before, or are missing. */
export async function readDiffPredecessor(
  datastoreDir: string,
  eventSequence: number,
): Promise<number | undefined> {
  const path = join(eventPackageDir(datastoreDir, eventSequence), BLOCKS_DIFF_CSV_FILENAME);
  try {
    await using file = await open(path, "r");
    const { buffer, bytesRead } = await file.read(Buffer.alloc(LONGEST_COMMENT_BYTES));
    const named = PREDECESSOR.exec(buffer.toString("latin1", 0, bytesRead))?.[1];
    return named === undefined ? undefined : Number(named);
  } catch (error) {
    if (hasErrorCode(error, "ENOENT", "ENOTDIR")) return undefined;
    throw error;
  }
}
