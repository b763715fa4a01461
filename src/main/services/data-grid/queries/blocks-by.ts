/*
 * Names the block table for a query; with INDEXED BY, SQLite fails rather than choose another
 * index.
 */
import { type RawBuilder, sql } from "kysely";
import type { VAULT_INDEXES } from "../../../database/vault/schema/vault-indexes.ts";

export type BlockIndex = keyof typeof VAULT_INDEXES;

/** For a FROM clause. */
export function blocksBy(index: BlockIndex | undefined): RawBuilder<unknown> {
  return index ? sql`block INDEXED BY ${sql.ref(index)}` : sql`block`;
}
