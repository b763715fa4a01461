import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { clearReferences } from "../../../database/vault/clear-references.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";

const DEFAULT_AUTOCHECKPOINT_PAGES = 1000;
/** How many parts of the full-text index may lie on a level before it begins to put them in order, and must end it. */
const DEFAULT_ORDER = { automerge: 4, crisismerge: 16 };
const NO_ORDER = { automerge: 0, crisismerge: 1999 };
/** With less, the parts become ever more; with more, the largest ones are rewritten too, some of them in long steps. */
const MERGED_PAGES_PER_BLOCK = 0.32;

const IN_BATCH = "IN (SELECT id FROM _delete_block_batch)";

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
  const vault = client.db;
  const hasEvidence = hasTable(vault, "assertion_evidence");
  const hasAssertions = hasTable(vault, "relation_assertion");
  // Temporary files and a checkpoint after each batch would take as long as the batches themselves.
  vault.raw.exec("PRAGMA temp_store = MEMORY; PRAGMA wal_autocheckpoint = 0");
  const blocksDeleted = transactWithoutCascades(vault, () => {
    setFullTextOrder(vault, NO_ORDER);
    vault.run("CREATE TEMP TABLE IF NOT EXISTS _delete_block_batch (id INTEGER PRIMARY KEY)");
    vault.run("DELETE FROM _delete_block_batch");
    // The last come first: to delete a long chat before its messages would keep everybody else waiting.
    vault.run(
      "INSERT INTO _delete_block_batch SELECT _id FROM block WHERE datastore = ? ORDER BY _id DESC LIMIT ?",
      datastoreId,
      batchSize,
    );
    if (hasEvidence && hasAssertions) {
      retractAssertionsOfBatch(vault, datastoreId);
      // Blocks of other datastores can bear out an assertion that goes.
      vault.run(`DELETE FROM assertion_evidence WHERE assertion_id IN (
        SELECT id FROM relation_assertion WHERE source_block_id ${IN_BATCH})`);
    }
    if (hasAssertions) vault.run(`DELETE FROM relation_assertion WHERE source_block_id ${IN_BATCH}`);
    clearReferences(vault, "block", { condition: `_id ${IN_BATCH}` });
    const { changes } = vault.run(`DELETE FROM block WHERE _id ${IN_BATCH}`);
    setFullTextOrder(vault, DEFAULT_ORDER);
    setFullText(vault, "merge", changes * MERGED_PAGES_PER_BLOCK);
    return changes;
  });
  vault.raw.exec(`PRAGMA wal_autocheckpoint = ${DEFAULT_AUTOCHECKPOINT_PAGES}`);
  logger?.debug("deleteDatastoreBlockBatch", { datastoreId, blocksDeleted });
  return blocksDeleted;
}

/**
 * The full-text index puts itself in order now and then, for which everybody would wait much longer than for a batch.
 * So each batch does a little of it instead.
 */
function setFullTextOrder(vault: QueryConnection, { automerge, crisismerge }: typeof DEFAULT_ORDER): void {
  setFullText(vault, "automerge", automerge);
  setFullText(vault, "crisismerge", crisismerge);
}

// A bound number arrives as a fraction, which the index refuses.
function setFullText(
  vault: QueryConnection,
  setting: "automerge" | "crisismerge" | "merge",
  value: number,
): void {
  vault.run(`INSERT INTO fts_block(fts_block, rank) VALUES ('${setting}', ${Math.ceil(value)})`);
}

// What other datastores bear out as well stays true. The plus keeps SQLite from going through all active assertions.
function retractAssertionsOfBatch(vault: QueryConnection, datastoreId: number): void {
  vault.run(
    `UPDATE relation_assertion SET status = 'retracted'
     WHERE id IN (SELECT assertion_id FROM assertion_evidence WHERE block_id ${IN_BATCH})
       AND +status = 'active'
       AND NOT EXISTS (
         SELECT 1 FROM assertion_evidence JOIN block ON block._id = assertion_evidence.block_id
         WHERE assertion_evidence.assertion_id = relation_assertion.id AND block.datastore <> ?)`,
    datastoreId,
  );
}

/** Retracts every assertion of the vault that has lost all its evidence, in whichever batch that was. */
export function deleteDatastoreGraphFinish({ db: vault }: WorkerDbClient): { readonly retracted: number } {
  if (!hasTable(vault, "assertion_evidence") || !hasTable(vault, "relation_assertion")) {
    return { retracted: 0 };
  }
  const isUnfounded = `status = 'active' AND NOT EXISTS (
    SELECT 1 FROM assertion_evidence WHERE assertion_id = relation_assertion.id)`;
  // Searching all assertions takes its time, so it happens before others are locked out.
  vault.run("CREATE TEMP TABLE IF NOT EXISTS _unfounded_assertion (id TEXT PRIMARY KEY)");
  vault.run("DELETE FROM _unfounded_assertion");
  vault.run(`INSERT INTO _unfounded_assertion SELECT id FROM relation_assertion WHERE ${isUnfounded}`);
  const { changes } = vault.run(
    `UPDATE relation_assertion SET status = 'retracted'
     WHERE id IN (SELECT id FROM _unfounded_assertion) AND +${isUnfounded}`,
  );
  return { retracted: changes };
}

/** What importers remember of the files of a source, with all of its texts. */
const SYNC_TABLES = ["local_ai_block_skeleton", "local_ai_source_inventory", "local_ai_sync_checkpoint"];
const SYNC_ROWS_AT_ONCE = 500;

/** Removes all that hangs on a datastore apart from its blocks. Its events stay, without it. */
export function deleteDatastoreMetadataPre(
  { db: vault }: WorkerDbClient,
  datastoreId: number,
  datastoreGuid?: string,
): void {
  if (datastoreGuid) forgetSourceFiles(vault, datastoreGuid);
  transactWithoutCascades(vault, () => {
    clearReferences(vault, "datastore", {
      condition: "_id = ?",
      parameters: [datastoreId],
      except: ["block", "vault_collection_item"],
    });
    vault.run(
      `DELETE FROM schedule WHERE CASE WHEN json_valid(metadata)
         THEN json_extract(metadata, '$.datastore') = ? OR json_extract(metadata, '$.datastoreId') = ? END`,
      datastoreId,
      datastoreGuid || null,
    );
  });
}

// They can hold as much as the datastore did, and nobody is to wait until all of it is gone.
function forgetSourceFiles(vault: QueryConnection, datastoreGuid: string): void {
  for (const table of SYNC_TABLES.filter((name) => hasTable(vault, name))) {
    const rows = `SELECT rowid FROM ${table} WHERE datastore_guid = ? LIMIT ${SYNC_ROWS_AT_ONCE}`;
    let changes: number;
    do ({ changes } = vault.run(`DELETE FROM ${table} WHERE rowid IN (${rows})`, datastoreGuid));
    while (changes > 0);
  }
}

/**
 * Comes last: as long as the row is there, an interrupted deletion is found again. Fails when an import has added blocks
 * since the last batch, which would belong to nothing and show up in searches.
 */
export function deleteDatastoreRow({ db: vault }: WorkerDbClient, datastoreId: number): void {
  transactWithoutCascades(vault, () => {
    if (vault.get("SELECT 1 FROM block WHERE datastore = ? LIMIT 1", datastoreId)) {
      throw new Error("New blocks were added to the datastore while it was being deleted");
    }
    deleteRowWithReports(vault, datastoreId);
  });
}

// Whoever imports a folder anew may delete its former source only after that: the same entries are still there.
const FOLLOW_PLACE = `
  UPDATE vault_collection_item SET datastore_id = other._id
  FROM datastore AS own CROSS JOIN datastore AS other ON other.source_uri = own.source_uri
  WHERE own._id = ? AND datastore_id = own._id AND own.source_uri <> '' AND other._id <> own._id
    AND other.datasource = own.datasource AND other.status <> 'deleting'
    AND EXISTS (SELECT 1 FROM block WHERE source_uid = block_source_uid AND datastore = other._id)`;

// Without their source, items of collections mean any entry of their id: so it comes back with the next import. Where
// another source has that id already, they would show an entry that nobody has put in.
const MARK_REPLACED_ITEMS = `
  UPDATE vault_collection_item SET state = 'tombstoned', tombstoned_at = @now
  WHERE datastore_id = @datastoreId AND EXISTS (
    SELECT 1 FROM block JOIN datastore ON datastore._id = block.datastore
    WHERE block.source_uid = block_source_uid AND datastore._id <> @datastoreId AND datastore.status <> 'deleting')`;

/**
 * The quality reports of its imports name much of what a datastore held. They go together with its row: whoever writes
 * one looks for that row first.
 */
export function deleteRowWithReports(vault: QueryConnection, datastoreId: number): void {
  if (hasTable(vault, "import_quality")) {
    const guid = "SELECT guid FROM datastore WHERE _id = ?";
    vault.run(`DELETE FROM import_quality WHERE datastore_guid = (${guid})`, datastoreId);
  }
  vault.run(FOLLOW_PLACE, datastoreId);
  vault.run(MARK_REPLACED_ITEMS, { datastoreId, now: Date.now() });
  vault.run("UPDATE vault_collection_item SET datastore_id = NULL WHERE datastore_id = ?", datastoreId);
  vault.run("DELETE FROM datastore WHERE _id = ?", datastoreId);
}

// SQLite ignores the setting inside a transaction. Each time it changes, all statements of the connection expire, so
// these must be few: `exec` and the connection's own queries leave none behind.
function transactWithoutCascades<Result>(vault: QueryConnection, work: () => Result): Result {
  // Each deleted row would be looked for in every table that could name it.
  vault.raw.exec("PRAGMA foreign_keys = OFF");
  try {
    return vault.transaction(work);
  } finally {
    vault.raw.exec("PRAGMA foreign_keys = ON");
  }
}

function hasTable(vault: QueryConnection, name: string): boolean {
  const sql = "SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ? LIMIT 1";
  return vault.get(sql, name) !== undefined;
}
