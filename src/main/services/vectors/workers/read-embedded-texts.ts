import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { findSemanticCollection } from "../semantic/semantic-collection.ts";
import { vec0TableName } from "../semantic/vec0-table.ts";
import type { EmbeddedText } from "./semantic-vector-record.ts";

interface EmbeddedRow {
  readonly itemGuid: string;
  readonly contentHash: string;
  readonly vector: Buffer;
}

/** What a model has embedded under these `itemGuid`s of a collection. */
export function readEmbeddedTexts(
  connection: QueryConnection,
  itemGuids: readonly string[],
  collectionKey: string,
  modelKey: string | undefined,
): ReadonlyMap<string, EmbeddedText> {
  const collection = findSemanticCollection(connection, collectionKey);
  if (!collection) return new Map();
  const table = vec0TableName(collection.modality, collection.embedding_dim);
  // With the model's index, the database would go through all that the model has embedded.
  const rows = connection.all<EmbeddedRow>(
    `SELECT item_guid AS itemGuid, content_hash AS contentHash, embedding AS vector
      FROM semantic_items CROSS JOIN ${table} ON item_id = id
      WHERE item_guid IN (SELECT value FROM json_each(?)) AND embedding_state = 'ready' AND +model_key = ?`,
    JSON.stringify(itemGuids),
    modelKey ?? null,
  );
  return new Map(
    rows.map(({ itemGuid, contentHash, vector }) => [
      itemGuid,
      { contentHash, embedding: toNumbers(vector) },
    ]),
  );
}

// A copy, since numbers have to begin at a multiple of their size.
const toNumbers = (vector: Buffer): number[] => [...new Float32Array(new Uint8Array(vector).buffer)];
