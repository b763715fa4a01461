import { setImmediate as afterOtherWork } from "node:timers/promises";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../connection/query-connection.ts";
import type { SchemaMigration } from "../../migration/schema-migration.ts";
import { addMissingColumns } from "../../migration/table-changes.ts";
import { withMigrationSavepoint } from "../../vault/with-migration-savepoint.ts";

const BACKFILL_CHUNK_ROWS = 5_000;
const LARGE_BACKFILL_ROWS = 100_000;

const createSemanticStore: SchemaMigration = {
  version: 1,
  name: "create_semantic_store",
  isTransactional: true,
  up(connection) {
    connection.run(`
      CREATE TABLE IF NOT EXISTS semantic_collections (
        key TEXT PRIMARY KEY,
        modality TEXT NOT NULL,
        representation TEXT NOT NULL,
        model_key TEXT NOT NULL,
        embedding_dim INTEGER NOT NULL,
        distance_metric TEXT NOT NULL DEFAULT 'cosine',
        schema_version INTEGER NOT NULL DEFAULT 1,
        created_at INTEGER NOT NULL,
        updated_at INTEGER NOT NULL
      )`);
    connection.run(`
      CREATE TABLE IF NOT EXISTS semantic_items (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        item_guid TEXT NOT NULL UNIQUE,
        canonical_guid TEXT NOT NULL,
        canonical_table TEXT NOT NULL,
        canonical_subkey TEXT,
        collection_key TEXT NOT NULL REFERENCES semantic_collections(key),
        representation TEXT NOT NULL,
        content_text TEXT,
        content_hash TEXT NOT NULL,
        embedding_state TEXT NOT NULL DEFAULT 'pending',
        created_at INTEGER NOT NULL,
        updated_at INTEGER NOT NULL
      )`);
    connection.run(
      "CREATE INDEX IF NOT EXISTS idx_semantic_items_canonical ON semantic_items(canonical_guid)",
    );
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_semantic_items_collection_state
      ON semantic_items(collection_key, embedding_state)`);
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_semantic_items_lookup ON semantic_items(canonical_table, representation)`);
    connection.run(`
      CREATE TABLE IF NOT EXISTS semantic_item_kv (
        item_id INTEGER NOT NULL REFERENCES semantic_items(id) ON DELETE CASCADE,
        key TEXT NOT NULL,
        value_type TEXT NOT NULL,
        value_text TEXT,
        value_num REAL,
        value_bool INTEGER,
        PRIMARY KEY (item_id, key)
      )`);
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_semantic_kv_key_text ON semantic_item_kv(key, value_text, item_id)`);
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_semantic_kv_key_num ON semantic_item_kv(key, value_num, item_id)`);
    connection.run(`
      CREATE VIRTUAL TABLE IF NOT EXISTS sem_vec_text_768
      USING vec0(item_id INTEGER PRIMARY KEY, embedding float[768] distance_metric=cosine)`);
    const now = Date.now();
    connection.run(
      `INSERT OR IGNORE INTO semantic_collections (
         key, modality, representation, model_key, embedding_dim, distance_metric, schema_version, created_at, updated_at
       )
       VALUES ('blocks.text.768', 'text', 'raw', 'default', 768, 'cosine', 1, ?, ?)`,
      now,
      now,
    );
  },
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

const createVaultSwitchHistory: SchemaMigration = {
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
