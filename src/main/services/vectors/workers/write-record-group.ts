import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { findSemanticCollection, type SemanticCollection } from "../semantic/semantic-collection.ts";
import { shortContentHash } from "../semantic/short-content-hash.ts";
import { vec0TableName } from "../semantic/vec0-table.ts";
import { fillVector, writeSemanticItem } from "../semantic/write-semantic-item.ts";
import type { SemanticVectorRecord, VectorWriteCounts } from "./semantic-vector-record.ts";

/** Writes records of one collection in one transaction. Only those that fail stay as they were. */
export function writeRecordGroup(
  connection: QueryConnection,
  collectionKey: string,
  records: readonly SemanticVectorRecord[],
  modelKey: string | undefined,
  logger: NamedLogger | undefined,
): VectorWriteCounts {
  return connection.transaction(() => {
    const collection = findSemanticCollection(connection, collectionKey);
    if (!collection) return { upsertedCount: 0, failedCount: records.length };
    const keyToWrite = checkModelKey(collection, collectionKey, modelKey);
    const table = vec0TableName(collection.modality, collection.embedding_dim);
    const vector = new Float32Array(collection.embedding_dim);
    const now = Date.now();
    const write = connection.raw.transaction((record: SemanticVectorRecord) => {
      fillVector(vector, record.embedding);
      writeSemanticItem(connection, toItem(record, keyToWrite), { table, vector, now });
    });
    let upsertedCount = 0;
    for (const record of records) {
      try {
        write(record);
        upsertedCount += 1;
      } catch (error) {
        // A full disk ends the whole transaction: what followed would be written outside of it.
        if (!connection.raw.inTransaction) throw error;
        logger?.error("Record upsert failed", { itemGuid: record.itemGuid, collectionKey, error });
      }
    }
    if (keyToWrite !== null) {
      connection.run(
        "UPDATE semantic_collections SET model_key = ?, updated_at = ? WHERE key = ? AND model_key IS NULL",
        keyToWrite,
        now,
        collectionKey,
      );
    }
    return { upsertedCount, failedCount: records.length - upsertedCount };
  });
}

/** Vectors of two models can't be compared. Gives the model that the records are written under. */
function checkModelKey(
  { model_key }: SemanticCollection,
  collectionKey: string,
  modelKey: string | undefined,
): string | null {
  const activeKey = model_key === "default" ? null : model_key;
  if (modelKey && activeKey && activeKey !== modelKey) {
    throw new Error(
      `MODEL_KEY_MISMATCH: caller modelKey='${modelKey}' but collection '${collectionKey}' has active model_key='${model_key}'. Refusing to upsert.`,
    );
  }
  return modelKey ?? activeKey;
}

function toItem(record: SemanticVectorRecord, modelKey: string | null) {
  return {
    item_guid: record.itemGuid,
    canonical_guid: record.canonicalGuid,
    canonical_table: record.canonicalTable,
    collection_key: record.collectionKey,
    representation: record.representation,
    // Who deletes a text finds it nowhere but in the vault.
    content_text: null,
    content_hash: shortContentHash(record.contentText),
    model_key: modelKey,
  };
}
