import type { Table } from "@lancedb/lancedb";
import type { Schema } from "apache-arrow";
import type { VectorRecord } from "../vector-record.ts";
import { loadArrow } from "./lance-library.ts";

/** Of tables whose vectors don't state their length. */
export const DEFAULT_DIMENSION = 768;

const VECTOR_COLUMN = "vector";
const DATASTORE_COLUMN = "datastoreId";

/** What a collection's table can hold. */
export interface CollectionShape {
  readonly dimension: number;
  /** Older tables don't tell which datastore a vector belongs to. */
  readonly namesDatastores: boolean;
}

export type CollectionRow = Readonly<Record<string, unknown>> & { readonly id: string };

export function collectionSchema(dimension: number): Schema {
  const { Field, FixedSizeList, Float32, Float64, Schema, Utf8 } = loadArrow();
  // The database itself keeps a list's values as nullable, and would take anything else for another schema.
  const vector = new FixedSizeList(dimension, new Field("item", new Float32(), true));
  return new Schema([
    new Field("id", new Utf8(), false),
    new Field("blockId", new Utf8(), false),
    new Field("vaultId", new Utf8(), false),
    new Field(DATASTORE_COLUMN, new Utf8(), true),
    new Field("document", new Utf8(), true),
    new Field(VECTOR_COLUMN, vector, false),
    new Field("createdAt", new Float64(), false),
    new Field("updatedAt", new Float64(), false),
  ]);
}

export async function readShape(table: Table): Promise<CollectionShape> {
  const { fields } = await table.schema();
  const vector = fields.find(({ name }) => name === VECTOR_COLUMN)?.type as { listSize?: number } | undefined;
  return {
    dimension: vector?.listSize ?? DEFAULT_DIMENSION,
    namesDatastores: fields.some(({ name }) => name === DATASTORE_COLUMN),
  };
}

/** Of records with the same id the last one holds. */
export function toRows(
  records: readonly VectorRecord[],
  { dimension, namesDatastores }: CollectionShape,
): CollectionRow[] {
  const now = Date.now();
  const latest = new Map(records.map((record) => [record.id, record]));
  return [...latest.values()].map(({ id, embedding, document, metadata }) => {
    // The database would cut or fill it without a word, and one empty vector makes a whole table unreadable.
    if (embedding.length !== dimension) {
      throw new Error(`Vector of record '${id}' has ${embedding.length} values instead of ${dimension}`);
    }
    return {
      id,
      blockId: metadata.blockId,
      vaultId: metadata.vaultId,
      ...(namesDatastores && { [DATASTORE_COLUMN]: metadata.datastoreId ?? null }),
      document: document ?? null,
      [VECTOR_COLUMN]: embedding,
      createdAt: now,
      updatedAt: now,
    };
  });
}
