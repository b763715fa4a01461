import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { VectorAPIError } from "../vector-errors.ts";

const MODALITIES = new Set(["text", "image", "audio", "video", "code"]);
const DIMENSIONS = new Set([128, 256, 384, 512, 768, 1024, 1536, 3072]);
const TABLE_NAME = /^sem_vec_[a-z]+_\d+$/;

/** All collections of a modality and a dimension share one table of vectors. */
export function vec0TableName(modality: string, dimension: number): string {
  if (!MODALITIES.has(modality)) {
    throw new VectorAPIError(`Invalid modality: ${modality}`, "INVALID_MODALITY");
  }
  if (!DIMENSIONS.has(dimension)) {
    throw new VectorAPIError(`Invalid dimension: ${dimension}`, "INVALID_DIMENSION");
  }
  return `sem_vec_${modality}_${dimension}`;
}

/** The metric is one of the extension's own. */
export function createVec0Table(
  connection: QueryConnection,
  table: string,
  dimension: number,
  metric: string,
): void {
  connection.run(`
    CREATE VIRTUAL TABLE IF NOT EXISTS ${table}
    USING vec0(item_id INTEGER PRIMARY KEY, embedding float[${dimension}] distance_metric=${metric})`);
}

/** The tables of vectors that a database has, without those that the extension keeps beside them. */
export function listVec0Tables(connection: QueryConnection): string[] {
  return connection
    .all<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table' AND name GLOB 'sem_vec_*'")
    .map(({ name }) => name)
    .filter((name) => TABLE_NAME.test(name));
}

export function insertVec0Row(
  connection: QueryConnection,
  table: string,
  itemId: number,
  vector: Float32Array,
): void {
  checkTarget("insertVec0Row", table, itemId);
  const blob = Buffer.from(vector.buffer, vector.byteOffset, vector.byteLength);
  // The extension takes whole numbers only, and a plain number counts as a fraction.
  connection.run(`INSERT INTO ${table} (item_id, embedding) VALUES (?, ?)`, BigInt(itemId), blob);
}

/** Belongs inside a transaction: the old vector goes first. */
export function upsertVec0Row(
  connection: QueryConnection,
  table: string,
  itemId: number,
  vector: Float32Array,
): void {
  checkTarget("upsertVec0Row", table, itemId);
  deleteVec0Row(connection, table, itemId);
  insertVec0Row(connection, table, itemId, vector);
}

/** One at a time: for a list of ids the extension goes through the whole table. */
export function deleteVec0Row(connection: QueryConnection, table: string, itemId: number): void {
  connection.run(`DELETE FROM ${table} WHERE item_id = ?`, BigInt(itemId));
}

function checkTarget(writer: string, table: string, itemId: number): void {
  if (!TABLE_NAME.test(table)) throw new Error(`Unsafe table name rejected: ${table}`);
  if (!Number.isSafeInteger(itemId) || itemId < 1) {
    throw new Error(`${writer}: itemId must be a positive safe integer, got ${itemId}`);
  }
}
