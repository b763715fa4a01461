import type { Table } from "@lancedb/lancedb";
import { removeUnfinishedFiles } from "./remove-unfinished-files.ts";

const MIN_FILES = 32;
/** Counting the files takes a while too. Left to chance, since a table's writers come and go, and deletions come between. */
const LOOKED_AT_ONE_IN = 8;
/** Others may still read a version that has just been replaced. */
const VERSION_KEPT_MS = 60_000;

/**
 * Each write leaves a small file, which makes all that follows a little slower, and putting them together moves all rows.
 * Both take the same time altogether when the number of files goes with the square root of the rows. An index would not
 * help: to look up a batch of random ids takes longer in it than reading them all. Nobody else may write meanwhile.
 */
export async function tidyTable(table: Table, path: string): Promise<void> {
  if (Math.random() * LOOKED_AT_ONE_IN >= 1) return;
  const { numRows, fragmentStats } = await table.stats();
  if (fragmentStats.numSmallFragments < Math.max(MIN_FILES, Math.sqrt(numRows) / 5)) return;
  await table.optimize({ cleanupOlderThan: new Date(Date.now() - VERSION_KEPT_MS), deleteUnverified: true });
  await removeUnfinishedFiles(path);
}
