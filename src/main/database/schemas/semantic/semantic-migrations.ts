import { setImmediate as afterOtherWork } from "node:timers/promises";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../connection/query-connection.ts";
import type { SchemaMigration } from "../../migration/schema-migration.ts";
import { addMissingColumns } from "../../migration/table-changes.ts";
import { withMigrationSavepoint } from "../../vault/with-migration-savepoint.ts";
import { createSemanticTables } from "./create-semantic-schema.ts";

const BACKFILL_CHUNK_ROWS = 5_000;
const LARGE_BACKFILL_ROWS = 100_000;

const createSemanticStore: SchemaMigration = {
  version: 1,
  name: "create_semantic_store",
  isTransactional: true,
  up: (connection) => createSemanticTables(connection, { itemsNameTheirModel: false }),
};

// Each chunk is stored at once, so that nobody waits long to write. A run that was stopped goes on where it ended.
const backfillItemModelKeys: SchemaMigration = {
  version: 2,
  name: "backfill_item_model_keys",
  async up(connection) {
    withMigrationSavepoint(connection, "migration_002", () => {
      addMissingColumns(connection, "semantic_items", ["model_key TEXT"]);
      connection.run("CREATE INDEX IF NOT EXISTS idx_semantic_items_model_key ON semantic_items(model_key)");
      warnOfLargeBackfill(connection);
    });
    await copyModelsToItems(connection);
    await renameLocalModels(connection);
  },
};

function warnOfLargeBackfill(connection: QueryConnection): void {
  const { count } = connection.get<{ count: number }>(
    "SELECT count(*) AS count FROM semantic_items WHERE model_key IS NULL",
  )!;
  if (count <= LARGE_BACKFILL_ROWS) return;
  OTelLoggerFactory.getLogger("kestrune.database.migrations").warn(
    "Large model_key backfill — chunked UPDATE will commit incrementally",
    {
      event: "migration-backfill-large",
      rowsToBackfill: count,
      chunkSize: BACKFILL_CHUNK_ROWS,
      threshold: LARGE_BACKFILL_ROWS,
    },
  );
}

async function copyModelsToItems(connection: QueryConnection): Promise<void> {
  for (let start = nextItemWithoutModel(connection, 0); start !== null; ) {
    const end = start + BACKFILL_CHUNK_ROWS;
    connection.run(
      `UPDATE semantic_items SET model_key = (
         SELECT CASE
           WHEN model_key = 'default' THEN NULL
           WHEN model_key GLOB 'local:*' THEN 'local-llama:' || substr(model_key, 7)
           ELSE model_key
         END
         FROM semantic_collections WHERE key = semantic_items.collection_key
       )
       WHERE model_key IS NULL AND id >= ? AND id < ?`,
      start,
      end,
    );
    await afterOtherWork();
    start = nextItemWithoutModel(connection, end);
  }
}

function nextItemWithoutModel(connection: QueryConnection, from: number): number | null {
  return connection.get<{ id: number | null }>(
    "SELECT min(id) AS id FROM semantic_items WHERE model_key IS NULL AND id >= ?",
    from,
  )!.id;
}

async function renameLocalModels(connection: QueryConnection): Promise<void> {
  const renamed = "model_key = 'local-llama:' || substr(model_key, 7)";
  const renameChunk = () =>
    connection.run(
      `UPDATE semantic_items SET ${renamed}
       WHERE id IN (SELECT id FROM semantic_items WHERE model_key GLOB 'local:*' LIMIT ?)`,
      BACKFILL_CHUNK_ROWS,
    );
  while (renameChunk().changes > 0) await afterOtherWork();
  connection.run(`UPDATE semantic_collections SET ${renamed} WHERE model_key GLOB 'local:*'`);
}

export const createVaultSwitchHistory: SchemaMigration = {
  version: 3,
  name: "create_vault_switch_history",
  up(connection) {
    withMigrationSavepoint(connection, "migration_003", () => {
      connection.run(`
        CREATE TABLE IF NOT EXISTS vault_switch_history (
          id INTEGER PRIMARY KEY AUTOINCREMENT,
          vault_id TEXT NOT NULL,
          from_model_key TEXT NOT NULL,
          to_model_key TEXT NOT NULL,
          state TEXT NOT NULL CHECK (state IN ('in-progress', 'completed', 'failed')),
          started_at INTEGER NOT NULL,
          completed_at INTEGER,
          error_message TEXT
        )`);
      connection.run(
        "CREATE INDEX IF NOT EXISTS idx_vault_switch_history_state ON vault_switch_history(state)",
      );
    });
  },
};

export const semanticMigrations: readonly SchemaMigration[] = [
  createSemanticStore,
  backfillItemModelKeys,
  createVaultSwitchHistory,
];
