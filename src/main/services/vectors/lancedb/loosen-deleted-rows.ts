import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import type { Table } from "@lancedb/lancedb";

/** A compaction leaves a file alone, with all texts in it, unless more than one in so many of its rows were deleted. */
const DELETED_ONE_IN = 10;
/** The upper half of a row's number is that of its file. */
const FILE_BITS = 32n;

/**
 * Moves so many rows out of the files that still hold deleted ones that the next compaction writes these files anew. To be
 * called after a compaction, which has left only few of them. Answers false when there are none.
 */
export async function loosenDeletedRows(table: Table, path: string): Promise<boolean> {
  const places = await Promise.all(
    (await listFilesWithDeleted(path)).map((file) => findFirstRows(table, file)),
  );
  if (places.length === 0) return false;
  const { rowsUpdated } = await table.update({ where: places.join(" OR "), valuesSql: { id: "id" } });
  return rowsUpdated > 0;
}

/** The table notes the deleted rows of each file in one whose name begins with that file's number. */
async function listFilesWithDeleted(path: string): Promise<bigint[]> {
  const folder = join(path, "_deletions");
  const notes = existsSync(folder) ? await readdir(folder) : [];
  return [...new Set(notes.flatMap((name) => /^\d+(?=-)/.exec(name) ?? []))].map(BigInt);
}

async function findFirstRows(table: Table, file: bigint): Promise<string> {
  const first = file << FILE_BITS;
  const upTo = (end: bigint) => `(_rowid >= ${first} AND _rowid < ${end})`;
  const left = await table.countRows(upTo((file + 1n) << FILE_BITS));
  // Less than a tenth is missing, or the file would be gone.
  return upTo(first + BigInt(Math.floor(left / (DELETED_ONE_IN - 1)) + 1));
}
