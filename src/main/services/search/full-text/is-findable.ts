import { type RawBuilder, sql } from "kysely";
import { excludeProjectInternalRows } from "../../../database/queries/exclude-project-internal-rows.ts";
import { searchedText } from "../../../database/vault/schema/searched-text.ts";
import { selectInstructions, selectTableParts } from "../../../database/vault/schema/unsearched-blocks.ts";
import { isOutside } from "../../data-grid/queries/datastores-in-deletion.ts";
import { allOf, type MaybeCondition, type SqlCondition } from "../../data-grid/queries/ui-filters.ts";
import type { BlockSearch } from "./search-matches.ts";

/** Whether any search may find the block. The id is that of a block or of its row in the full-text index. */
export function isFindable(
  { inDeletion = [] }: Pick<BlockSearch, "inDeletion">,
  id: RawBuilder<unknown> = sql.ref("block._id"),
): MaybeCondition {
  return allOf([
    excludeProjectInternalRows(id),
    isOutside(inDeletion, id),
    isNoTablePart(id),
    isNoInstruction(id),
  ]);
}

/**
 * Whether a block of `block` can be read or has words beside it. People know an entry also without either. What the text
 * index finds needn't be asked.
 */
export const HAS_WORDS: SqlCondition = sql`(block.is_entry OR block.property_text <> ''
  OR trim(${sql.raw(searchedText("block"))}, char(9, 10, 13, 32, 160)) <> '')`;

/** Whether it is no row or cell: a table is found and listed as a whole. */
export function isNoTablePart(id: RawBuilder<unknown> = sql.ref("block._id")): SqlCondition {
  // Most vaults have neither, which is found out once. To look for each block would take much longer.
  const parts = sql.raw(selectTableParts());
  return sql`(NOT EXISTS (${parts}) OR NOT EXISTS (${parts} AND part._id = ${id}))`;
}

function isNoInstruction(id: RawBuilder<unknown>): SqlCondition {
  const instructions = sql.raw(selectInstructions());
  return sql`(NOT EXISTS (${instructions}) OR ${id} NOT IN (${instructions}))`;
}
