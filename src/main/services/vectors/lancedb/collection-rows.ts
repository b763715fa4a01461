import type { Table } from "@lancedb/lancedb";
import type { Table as ArrowTable, Data, DataType, FixedSizeList, Schema } from "apache-arrow";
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

const TEXT_COLUMNS: Readonly<Record<string, (record: VectorRecord) => string | null>> = {
  id: ({ id }) => id,
  blockId: ({ metadata }) => metadata.blockId,
  vaultId: ({ metadata }) => metadata.vaultId,
  [DATASTORE_COLUMN]: ({ metadata }) => metadata.datastoreId ?? null,
  document: ({ document }) => document ?? null,
};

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

/** The rows of these records, column by column as the database takes them fastest. Ids must not repeat. */
export function toRows(records: readonly VectorRecord[], schema: Schema): ArrowTable {
  const { Float64, makeData, RecordBatch, Struct, Table, Utf8, vectorFromArray } = loadArrow();
  const now = Date.now();
  const children = schema.fields.map(({ name, type }) => {
    if (name === VECTOR_COLUMN) return toVectors(records, type);
    const readText = TEXT_COLUMNS[name];
    if (readText) return vectorFromArray(records.map(readText), new Utf8()).data[0]!;
    // Two columns that share their memory could not be read again.
    return makeData({ type: new Float64(), data: new Float64Array(records.length).fill(now) });
  });
  const type = new Struct(schema.fields);
  const rows = makeData({ type, length: records.length, nullCount: 0, children });
  return new Table(new RecordBatch(schema, rows));
}

function toVectors(records: readonly VectorRecord[], type: DataType): Data {
  const { Float32, makeData } = loadArrow();
  const { listSize: dimension } = type as FixedSizeList;
  const values = new Float32Array(records.length * dimension);
  for (const [index, { id, embedding }] of records.entries()) {
    // The database would cut or fill it without a word, and one empty vector makes a whole table unreadable.
    if (embedding.length !== dimension) {
      throw new Error(`Vector of record '${id}' has ${embedding.length} values instead of ${dimension}`);
    }
    // Much faster than to have a list of numbers copied whole.
    for (let position = 0; position < dimension; position += 1) {
      values[index * dimension + position] = embedding[position]!;
    }
  }
  const child = makeData({ type: new Float32(), data: values });
  return makeData({ type: type as FixedSizeList, length: records.length, nullCount: 0, child });
}
