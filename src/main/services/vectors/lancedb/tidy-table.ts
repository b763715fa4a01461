import type { Table } from "@lancedb/lancedb";
import { loadLance } from "./lance-library.ts";

const INDEXED_COLUMNS = ["id", "blockId"];
const FEW_ROWS = 10_000;
const MAX_LOOSE_SHARE = 0.5;
/** Others may still read a version that has just been replaced. */
const VERSION_KEPT_MS = 60_000;

/**
 * Each write leaves a small file with rows outside the indexes, so that the next one takes longer. They are put in
 * order whenever they have grown by a share of the table: all rows are then moved a few times only, however many come.
 */
export async function tidyTable(table: Table): Promise<void> {
  const indexed = await table.indexStats(`${INDEXED_COLUMNS[0]}_idx`);
  const looseRows = indexed?.numUnindexedRows ?? (await table.countRows());
  if (looseRows < Math.max(FEW_ROWS, (indexed?.numIndexedRows ?? 0) * MAX_LOOSE_SHARE)) return;
  await table.optimize({ cleanupOlderThan: new Date(Date.now() - VERSION_KEPT_MS) });
  const known = new Set((await table.listIndices()).flatMap(({ columns }) => columns));
  const { Index } = await loadLance();
  for (const column of INDEXED_COLUMNS) {
    if (!known.has(column)) await table.createIndex(column, { config: Index.btree() });
  }
}
