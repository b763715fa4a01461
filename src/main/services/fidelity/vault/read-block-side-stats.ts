import type Database from "better-sqlite3";
import type { BlockSideStats } from "./block-side-stats.ts";
import { type BlockRow, FidelityVaultQueries } from "./fidelity-vault-queries.ts";
import { isRootRow } from "./is-root-row.ts";

type BlockProvider = Pick<FidelityVaultQueries, "resolveDatastoreId" | "queryBlocksByDatastoreId"> &
  Partial<Pick<FidelityVaultQueries, "queryBlockStatsByDatastoreId">>;

export function readBlockSideStats(
  source: BlockProvider | Database.Database,
  datastoreGuid: string,
): BlockSideStats {
  const blocks: BlockProvider = "resolveDatastoreId" in source ? source : new FidelityVaultQueries(source);
  const datastoreId = blocks.resolveDatastoreId(datastoreGuid);
  if (datastoreId === undefined) throw new Error(`Datastore not found: ${datastoreGuid}`);
  return (
    blocks.queryBlockStatsByDatastoreId?.(datastoreId) ??
    countBlocks(blocks.queryBlocksByDatastoreId(datastoreId))
  );
}

export function countBlocks(rows: Iterable<Pick<BlockRow, "container" | "content">>): BlockSideStats {
  let totalBlocks = 0;
  let rootBlocks = 0;
  let nonEmptyBlocks = 0;
  for (const row of rows) {
    totalBlocks += 1;
    if (isRootRow(row)) rootBlocks += 1;
    if (row.content?.trim()) nonEmptyBlocks += 1;
  }
  return { totalBlocks, rootBlocks, nonEmptyBlockRate: totalBlocks === 0 ? 0 : nonEmptyBlocks / totalBlocks };
}
