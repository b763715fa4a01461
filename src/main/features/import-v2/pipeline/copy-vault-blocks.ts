import { setImmediate } from "node:timers/promises";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";

const PAGE_ROWS = 1000;
// The temporary database writes each changed page of an index once for a transaction, so small ones take many times longer.
const PAGES_PER_TRANSACTION = 50;

interface VaultBlocksQuery {
  /** Names the columns to read of the block `b`, `_id` among them. */
  readonly columns: string;
  readonly joins?: string;
  /** Further conditions, each with its leading AND. */
  readonly conditions?: string;
  readonly args?: readonly unknown[];
}

/**
 * Reads the blocks of a datastore page by page, in the order of their rows, and lets `insert` write each into the
 * temporary database. Returns how many there were.
 */
export async function copyVaultBlocks<Row extends { readonly _id: number }>(
  { tempDb, cancellationToken }: PipelineContext,
  dbClient: WorkerDbClient,
  datastoreId: number,
  { columns, joins = "", conditions = "", args = [] }: VaultBlocksQuery,
  insert: (row: Row) => void,
): Promise<number> {
  const selectPage = `
    SELECT ${columns} FROM block b INDEXED BY idx_block_datastore ${joins}
    WHERE b.datastore = ? AND b._id > ? ${conditions} ORDER BY b._id LIMIT ${PAGE_ROWS}`;
  let lastId = 0;
  let copied = 0;
  const copyPage = (): number => {
    const rows = dbClient.executeSync(selectPage, [datastoreId, lastId, ...args]).rows as unknown as Row[];
    for (const row of rows) insert(row);
    lastId = rows.at(-1)?._id ?? lastId;
    copied += rows.length;
    return rows.length;
  };
  for (let isComplete = false; !isComplete; ) {
    cancellationToken.throwIfCancelled();
    tempDb.transactionSync(() => {
      for (let pages = 0; pages < PAGES_PER_TRANSACTION && !isComplete; pages += 1) {
        isComplete = copyPage() < PAGE_ROWS;
      }
    });
    // Lets a cancellation through.
    await setImmediate();
  }
  cancellationToken.throwIfCancelled();
  return copied;
}
