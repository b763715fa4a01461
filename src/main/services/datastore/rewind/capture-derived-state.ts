import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import type { TempDatabase } from "../../../features/import-v2/framework/temp-database.ts";
import { withVaultAttached } from "../../../features/import-v2/pipeline/read-vault-blocks.ts";
import { WITH_BLOCKS_TO_REMOVE } from "./blocks-to-remove.ts";
import { removeRewindSidecar, rewindSidecarPath } from "./rewind-sidecar.ts";

export interface DerivedStateSource {
  readonly datastoreDir: string;
  /** Of this attempt alone. */
  readonly reaugmentImportId: string;
  readonly importId: string;
  readonly tempDb: TempDatabase;
  readonly dbClient: WorkerDbClient;
  readonly datastoreId: number;
}

export interface CapturedDerivedState {
  readonly removedBlockCount: number;
  readonly reaugmentTempDbPath: string;
}

const log = OTelLoggerFactory.getLogger("kestrune.datastore.rewind-derived-state");

const COPIED_TABLES = ["new_state", "diff_result", "hierarchy"];

// What has moved elsewhere by then stays, and so does whatever was derived from it.
const INSERT_REMOVED = `
  INSERT OR IGNORE INTO sidecar.removed_source_uids (source_uid, block_id)
  ${WITH_BLOCKS_TO_REMOVE}
  SELECT block.source_uid, block._id FROM doomed CROSS JOIN vault.block AS block ON block._id = doomed._id
  WHERE typeof(block.source_uid) = 'text'
    AND NOT EXISTS (SELECT 1 FROM new_state AS new WHERE new.source_uid = block.source_uid)`;

/**
 * Keeps what a rewind changes in a database of its own, from which vectors, tags and whatever else was derived from the
 * blocks are brought up to date later. Must run while the vault still has the blocks that go.
 */
export async function captureRewindDerivedState(source: DerivedStateSource): Promise<CapturedDerivedState> {
  const { datastoreDir, reaugmentImportId, importId, tempDb, dbClient, datastoreId } = source;
  const reaugmentTempDbPath = rewindSidecarPath(datastoreDir, reaugmentImportId);
  await removeRewindSidecar(reaugmentTempDbPath);
  tempDb.run("ATTACH DATABASE ? AS sidecar", reaugmentTempDbPath);
  let removedBlockCount = 0;
  try {
    tempDb.get("PRAGMA sidecar.journal_mode = WAL");
    tempDb.run("PRAGMA sidecar.synchronous = NORMAL");
    for (const table of COPIED_TABLES) copyTable(tempDb, table);
    removedBlockCount = await collectRemovedSourceUids(tempDb, dbClient, datastoreId);
  } finally {
    tempDb.run("DETACH DATABASE sidecar");
  }
  log.info("Captured rewind derived-state for re-augmentation", {
    importId,
    reaugmentImportId,
    datastoreId,
    removedBlockCount,
    reaugmentTempDbPath,
  });
  return { removedBlockCount, reaugmentTempDbPath };
}

function copyTable(tempDb: TempDatabase, table: string): void {
  const parts = tempDb.all<{ type: string; sql: string }>(
    "SELECT type, sql FROM main.sqlite_schema WHERE tbl_name = ? AND sql IS NOT NULL ORDER BY type = 'index'",
    table,
  );
  if (parts[0]?.type !== "table") throw new Error(`captureRewindDerivedState: there is no table ${table}`);
  tempDb.transactionSync(() => {
    for (const { type, sql } of parts) {
      tempDb.run(sql.replace(/^CREATE (TABLE|INDEX) /, "CREATE $1 sidecar."));
      if (type === "table") tempDb.run(`INSERT INTO sidecar.${table} SELECT * FROM main.${table}`);
    }
  });
}

/** Of the blocks that the rewind removes, with all that goes with them. Tells how many. */
async function collectRemovedSourceUids(
  tempDb: TempDatabase,
  dbClient: WorkerDbClient,
  datastoreId: number,
): Promise<number> {
  tempDb.run(
    "CREATE TABLE sidecar.removed_source_uids (source_uid TEXT PRIMARY KEY, block_id INTEGER NOT NULL) STRICT",
  );
  let count = 0;
  await withVaultAttached(tempDb, dbClient, () => {
    count = tempDb.run(INSERT_REMOVED, datastoreId, datastoreId).changes;
  });
  return count;
}
