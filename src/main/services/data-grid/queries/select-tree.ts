import { type RawBuilder, sql } from "kysely";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { SqlCondition } from "./ui-filters.ts";

/** The field of the block in which others have to lie, however deep. It passes itself, too. */
export const WITHIN_FIELD = "within";

/** Tells it of the blocks below a topmost one, of which an index holds all: there may be a whole mailbox. */
export function isWithinTopmost(db: QueryConnection, blockId: number): SqlCondition | undefined {
  const isTopmost = db.get("SELECT 1 FROM block WHERE _id = ? AND container IS NULL", blockId);
  return isTopmost && sql`(block.root_id = ${blockId} OR block._id = ${blockId})`;
}

/** For SQL: the ids of a block and of all below it. None where there is no such block. */
export function selectTree(blockId: number): RawBuilder<{ _id: number }> {
  return sql`
    WITH RECURSIVE tree (_id) AS (
      SELECT _id FROM block WHERE _id = ${blockId}
      UNION
      SELECT inner._id FROM tree
        CROSS JOIN block AS inner INDEXED BY idx_block_container_sequence ON inner.container = tree._id
    )
    SELECT _id FROM tree`;
}
