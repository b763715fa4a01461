import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import type { WorkerDbTransaction } from "../../../database/worker/worker-db-transaction.ts";

const DEFAULT_AUTOCHECKPOINT_PAGES = 1000;
const DEFAULT_AUTOMERGE = 4;
/** Per batch. More would take longer than it saves. */
const MERGED_PAGES = 16;

const IN_BATCH = "IN (SELECT id FROM _delete_block_batch)";

const EVENT_TABLES = [
  "event_import",
  "event_update",
  "event_rewind",
  "event_delete",
  "event_reparse",
  "event_export",
];

const OF_PROJECTS = "project_id IN (SELECT _id FROM project WHERE datastore_id = ?)";
const TABLES_OF_PROJECTS = [
  "project_scope_search_blocks",
  "project_scope_rule",
  "project_member",
  "project_member_deprecated",
  "vault_collection_project",
];

/**
 * Deletes the next blocks of a datastore, with all that hangs on them, and tells how many they were. Whatever ends the
 * process: a batch is gone as a whole or not at all, and so is its part of the full-text index.
 */
export function deleteDatastoreBlockBatch(
  client: WorkerDbClient,
  datastoreId: number,
  batchSize: number,
  logger?: NamedLogger,
): number {
  if (!Number.isInteger(batchSize) || batchSize <= 0) {
    throw new Error(
      `deleteDatastoreBlockBatch: batchSize must be a positive integer (got ${String(batchSize)})`,
    );
  }
  const hasEvidence = hasTable(client, "assertion_evidence");
  const hasAssertions = hasTable(client, "relation_assertion");
  // Temporary files and a checkpoint after each batch would take as long as the batches themselves.
  client.raw.pragma("temp_store = MEMORY");
  client.raw.pragma("wal_autocheckpoint = 0");
  const blocksDeleted = transactWithoutCascades(client, (transaction) => {
    setAutomerge(transaction, 0);
    transaction.execute("CREATE TEMP TABLE IF NOT EXISTS _delete_block_batch (id INTEGER PRIMARY KEY)");
    transaction.execute("DELETE FROM _delete_block_batch");
    transaction.execute(
      "INSERT INTO _delete_block_batch SELECT _id FROM block WHERE datastore = ? ORDER BY _id LIMIT ?",
      [datastoreId, batchSize],
    );
    for (const table of ["block_dates", "annotation_block_index", "annotation_mark_index"]) {
      transaction.execute(`DELETE FROM ${table} WHERE block ${IN_BATCH}`);
    }
    transaction.execute(`DELETE FROM tag_item_block WHERE block_id ${IN_BATCH}`);
    if (hasEvidence && hasAssertions) {
      retractAssertionsOfBatch(transaction, datastoreId);
      // Blocks of other datastores can bear out an assertion that goes.
      transaction.execute(`DELETE FROM assertion_evidence WHERE assertion_id IN (
        SELECT id FROM relation_assertion WHERE source_block_id ${IN_BATCH})`);
    }
    if (hasEvidence) transaction.execute(`DELETE FROM assertion_evidence WHERE block_id ${IN_BATCH}`);
    if (hasAssertions)
      transaction.execute(`DELETE FROM relation_assertion WHERE source_block_id ${IN_BATCH}`);
    const { changes } = transaction.execute(`DELETE FROM block WHERE _id ${IN_BATCH}`);
    setAutomerge(transaction, DEFAULT_AUTOMERGE);
    transaction.execute(`INSERT INTO fts_block(fts_block, rank) VALUES ('merge', ${MERGED_PAGES})`);
    return changes;
  });
  client.raw.pragma(`wal_autocheckpoint = ${DEFAULT_AUTOCHECKPOINT_PAGES}`);
  logger?.debug("deleteDatastoreBlockBatch", { datastoreId, blocksDeleted });
  return blocksDeleted;
}

/**
 * The full-text index puts itself in order now and then, for which everybody would wait much longer than for a batch.
 * So each batch does a little of it instead.
 */
function setAutomerge(transaction: WorkerDbTransaction, segments: number): void {
  transaction.execute(`INSERT INTO fts_block(fts_block, rank) VALUES ('automerge', ${segments})`);
}

// What other datastores bear out as well stays true.
function retractAssertionsOfBatch(transaction: WorkerDbTransaction, datastoreId: number): void {
  transaction.execute(
    `UPDATE relation_assertion SET status = 'retracted'
     WHERE status = 'active'
       AND id IN (SELECT assertion_id FROM assertion_evidence WHERE block_id ${IN_BATCH})
       AND NOT EXISTS (
         SELECT 1 FROM assertion_evidence JOIN block ON block._id = assertion_evidence.block_id
         WHERE assertion_evidence.assertion_id = relation_assertion.id AND block.datastore <> ?)`,
    [datastoreId],
  );
}

/** Retracts every assertion of the vault that has lost all its evidence, in whichever batch that was. */
export function deleteDatastoreGraphFinish(client: WorkerDbClient): { readonly retracted: number } {
  if (!hasTable(client, "assertion_evidence") || !hasTable(client, "relation_assertion")) {
    return { retracted: 0 };
  }
  const isUnfounded = `status = 'active' AND NOT EXISTS (
    SELECT 1 FROM assertion_evidence WHERE assertion_id = relation_assertion.id)`;
  // Searching all assertions takes its time, so it happens before others are locked out.
  client.executeSync("CREATE TEMP TABLE IF NOT EXISTS _unfounded_assertion (id TEXT PRIMARY KEY)");
  client.executeSync("DELETE FROM _unfounded_assertion");
  client.executeSync(
    `INSERT INTO _unfounded_assertion SELECT id FROM relation_assertion WHERE ${isUnfounded}`,
  );
  const { changes } = client.transactionSync((transaction) =>
    transaction.execute(
      `UPDATE relation_assertion SET status = 'retracted'
       WHERE id IN (SELECT id FROM _unfounded_assertion) AND ${isUnfounded}`,
    ),
  );
  return { retracted: changes };
}

/** Removes all that hangs on a datastore apart from its blocks. Its events stay, without it. */
export function deleteDatastoreMetadataPre(
  client: WorkerDbClient,
  datastoreId: number,
  datastoreGuid?: string,
): void {
  const hasProjects = hasTable(client, "project");
  const tablesOfProjects = TABLES_OF_PROJECTS.filter((table) => hasTable(client, table));
  transactWithoutCascades(client, (transaction) => {
    const run = (sql: string) => transaction.execute(sql, [datastoreId]);
    run("DELETE FROM datastore_metadata WHERE datastore = ?");
    run("DELETE FROM tag_item_datastore WHERE datastore_id = ?");
    run("DELETE FROM block_tag_tombstone WHERE datastore_id = ?");
    for (const table of EVENT_TABLES) run(`UPDATE ${table} SET datastore = NULL WHERE datastore = ?`);
    if (hasProjects) {
      for (const table of tablesOfProjects) run(`DELETE FROM ${table} WHERE ${OF_PROJECTS}`);
      run("DELETE FROM project WHERE datastore_id = ?");
    }
    transaction.execute(
      `DELETE FROM schedule WHERE CASE WHEN json_valid(metadata)
         THEN json_extract(metadata, '$.datastore') = ? OR json_extract(metadata, '$.datastoreId') = ? END`,
      [datastoreId, datastoreGuid || null],
    );
  });
}

/**
 * Comes last: as long as the row is there, an interrupted deletion is found again. Fails when an import has added blocks
 * since the last batch, which would belong to nothing and show up in searches.
 */
export function deleteDatastoreRow(client: WorkerDbClient, datastoreId: number): void {
  transactWithoutCascades(client, (transaction) => {
    const { rows } = transaction.execute("SELECT 1 FROM block WHERE datastore = ? LIMIT 1", [datastoreId]);
    if (rows.length > 0) throw new Error("New blocks were added to the datastore while it was being deleted");
    transaction.execute("DELETE FROM datastore WHERE _id = ?", [datastoreId]);
  });
}

// SQLite ignores the first setting inside a transaction.
function transactWithoutCascades<Result>(
  client: WorkerDbClient,
  work: (transaction: WorkerDbTransaction) => Result,
): Result {
  // Each deleted row would be looked for in every table that could name it.
  client.raw.pragma("foreign_keys = OFF");
  try {
    return client.transactionSync(work);
  } finally {
    client.raw.pragma("foreign_keys = ON");
  }
}

function hasTable(client: WorkerDbClient, name: string): boolean {
  const { rows } = client.executeSync(
    "SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ? LIMIT 1",
    [name],
  );
  return rows.length > 0;
}
