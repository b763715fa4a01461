import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { hasDirection } from "../has-direction.ts";
import { upsertVec0Row } from "./vec0-table.ts";

export interface SemanticItem {
  /** Unique: writing it again replaces the earlier text and vector. */
  readonly item_guid: string;
  readonly canonical_guid: string;
  readonly canonical_table: string;
  readonly collection_key: string;
  readonly representation: string;
  readonly content_text: string | null;
  readonly content_hash: string;
  readonly model_key: string | null;
}

const upsertItem = (alsoReplaced: string) => `
  INSERT INTO semantic_items (
    item_guid, canonical_guid, canonical_table, collection_key, representation,
    content_text, content_hash, embedding_state, model_key, created_at, updated_at
  )
  VALUES (?, ?, ?, ?, ?, ?, ?, 'ready', ?, ?, ?)
  ON CONFLICT (item_guid) DO UPDATE SET
    ${alsoReplaced}
    content_text = excluded.content_text,
    content_hash = excluded.content_hash,
    embedding_state = excluded.embedding_state,
    model_key = excluded.model_key,
    updated_at = excluded.updated_at
  RETURNING id`;

const REPLACE = upsertItem("representation = excluded.representation,");
const REPLACE_TEXT = upsertItem("");

/** Writes an embedded text with its vector. Belongs inside a transaction. */
export function writeSemanticItem(
  connection: QueryConnection,
  item: SemanticItem,
  {
    table,
    vector,
    now,
    keepsRepresentation = false,
  }: {
    readonly table: string;
    readonly vector: Float32Array;
    readonly now: number;
    readonly keepsRepresentation?: boolean;
  },
): void {
  const { id } = connection.get<{ id: number }>(
    keepsRepresentation ? REPLACE_TEXT : REPLACE,
    item.item_guid,
    item.canonical_guid,
    item.canonical_table,
    item.collection_key,
    item.representation,
    item.content_text,
    item.content_hash,
    item.model_key,
    now,
    now,
  )!;
  upsertVec0Row(connection, table, id, vector);
}

/** Copies a vector to where it is written from, which has the collection's length. */
export function fillVector(target: Float32Array, embedding: readonly number[] | undefined): void {
  if (embedding?.length !== target.length) {
    throw new Error(`Embedding has ${embedding?.length ?? 0} values instead of ${target.length}`);
  }
  if (!hasDirection(embedding)) throw new Error("Embedding has no direction");
  target.set(embedding);
}
