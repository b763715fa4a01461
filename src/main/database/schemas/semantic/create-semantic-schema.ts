/*
 * Creates the tables for searching a vault by meaning: collections, their items, typed values for
 * each item and a vector table for embeddings of 768 numbers. A database that already has the
 * collections table is left as it is; otherwise all tables and the version number are made in one
 * transaction. The tables come in two shapes, the earlier one with the model named only by the
 * collection, the later one with a model on each item.
 */
import type { QueryConnection } from "../../connection/query-connection.ts";

/**
 * Must match the shape that `createSemanticSchema` builds, because migrations of a new file go on
 * from this number.
 */
const SCHEMA_VERSION = 1;

/** Makes a new file a vault's semantic database, for migrations to go on from. Answers whether it was not one yet. */
export function ensureSemanticSchema(connection: QueryConnection): boolean {
  if (hasSemanticTables(connection)) return false;
  createSemanticSchema(connection);
  return true;
}

/** The connection must have sqlite-vec loaded. */
export function createSemanticSchema(connection: QueryConnection): void {
  // All or nothing: `semantic_collections` is made first, and if it alone were left after a
  // failure, `hasSemanticTables` would take the database for complete. The version number is
  // rolled back as well.
  connection.transaction(() => {
    createSemanticTables(connection, { itemsNameTheirModel: true });
    connection.raw.pragma(`user_version = ${SCHEMA_VERSION}`);
  });
}

function hasSemanticTables(connection: QueryConnection): boolean {
  // One table stands for the whole schema.
  return connection.get("SELECT 1 FROM sqlite_master WHERE name = 'semantic_collections'") !== undefined;
}

/** At first only collections named their model, always, and "default" stood for none. */
export function createSemanticTables(
  connection: QueryConnection,
  { itemsNameTheirModel }: { readonly itemsNameTheirModel: boolean },
): void {
  connection.run(`
    CREATE TABLE IF NOT EXISTS semantic_collections (
      key TEXT PRIMARY KEY,
      modality TEXT NOT NULL,
      representation TEXT NOT NULL,
      model_key TEXT ${itemsNameTheirModel ? "" : "NOT NULL"},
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
      ${itemsNameTheirModel ? "model_key TEXT," : ""}
      created_at INTEGER NOT NULL,
      updated_at INTEGER NOT NULL
    )`);
  connection.run("CREATE INDEX IF NOT EXISTS idx_semantic_items_canonical ON semantic_items(canonical_guid)");
  connection.run(`
    CREATE INDEX IF NOT EXISTS idx_semantic_items_collection_state
    ON semantic_items(collection_key, embedding_state)`);
  connection.run(`
    CREATE INDEX IF NOT EXISTS idx_semantic_items_lookup ON semantic_items(canonical_table, representation)`);
  // The earlier shape has no such column, and creating the index would fail.
  if (itemsNameTheirModel) {
    connection.run("CREATE INDEX IF NOT EXISTS idx_semantic_items_model_key ON semantic_items(model_key)");
  }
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
  // With `item_id` at the end, the items that have a given key and value can be read from the
  // index alone.
  connection.run(`
    CREATE INDEX IF NOT EXISTS idx_semantic_kv_key_text ON semantic_item_kv(key, value_text, item_id)`);
  connection.run(`
    CREATE INDEX IF NOT EXISTS idx_semantic_kv_key_num ON semantic_item_kv(key, value_num, item_id)`);
  // Needs sqlite-vec. Foreign keys do not reach virtual tables, so the cascade that removes an
  // item's values leaves its embedding in place.
  connection.run(`
    CREATE VIRTUAL TABLE IF NOT EXISTS sem_vec_text_768
    USING vec0(item_id INTEGER PRIMARY KEY, embedding float[768] distance_metric=cosine)`);
  const now = Date.now();
  // A collection that already exists keeps its model and times. The earlier shape needs "default"
  // here: its column refuses NULL, and OR IGNORE would then skip the row without an error.
  connection.run(
    `INSERT OR IGNORE INTO semantic_collections (
       key, modality, representation, model_key, embedding_dim, distance_metric, schema_version, created_at, updated_at
     )
     VALUES ('blocks.text.768', 'text', 'raw', ?, 768, 'cosine', 1, ?, ?)`,
    itemsNameTheirModel ? null : "default",
    now,
    now,
  );
}
