import { type RawBuilder, sql } from "kysely";
import { excludeProjectInternalRows } from "../../../database/queries/exclude-project-internal-rows.ts";
import { INSTRUCTION_CONDITION, TABLE_PART_CONDITION } from "../../../database/vault/schema/vault-indexes.ts";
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

/** A table is found as a whole. */
function isNoTablePart(id: RawBuilder<unknown>): SqlCondition {
  const parts = sql`SELECT _id FROM block AS part INDEXED BY idx_block_table_part
    WHERE ${sql.raw(TABLE_PART_CONDITION)}`;
  return unlessThereAreNone(parts, sql`NOT EXISTS (${parts} AND part._id = ${id})`);
}

/** Neither what ChatGPT is told about somebody nor its paragraphs. */
function isNoInstruction(id: RawBuilder<unknown>): SqlCondition {
  const instructions = sql`SELECT _id FROM block AS instruction INDEXED BY idx_block_instruction
    WHERE ${sql.raw(INSTRUCTION_CONDITION)}`;
  const paragraphs = sql`SELECT paragraph._id FROM (${instructions}) AS whole
    CROSS JOIN block AS paragraph ON paragraph.container = whole._id`;
  return unlessThereAreNone(instructions, sql`${id} NOT IN (${instructions} UNION ALL ${paragraphs})`);
}

/** Most vaults have none, which is found out once. To look for each block would take much longer. */
function unlessThereAreNone(blocks: RawBuilder<unknown>, condition: RawBuilder<unknown>): SqlCondition {
  return sql`(NOT EXISTS (${blocks}) OR ${condition})`;
}
