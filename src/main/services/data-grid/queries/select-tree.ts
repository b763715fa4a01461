import { type RawBuilder, sql } from "kysely";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";

/** The field of the block in which others have to lie, however deep. It passes itself, too. */
export const WITHIN_FIELD = "within";

/** For SQL: the ids of a block and of all below it. None where there is no such block. */
export function selectTree(db: QueryConnection, blockId: number): RawBuilder<{ _id: number }> {
  const isTopmost = db.get("SELECT 1 FROM block WHERE _id = ? AND container IS NULL", blockId);
  // An index holds all that belongs to a topmost block, which may be a whole mailbox.
  if (isTopmost) return sql`SELECT _id FROM block WHERE root_id = ${blockId} UNION SELECT ${blockId}`;
  return sql`
    WITH RECURSIVE tree (_id) AS (
      SELECT _id FROM block WHERE _id = ${blockId}
      UNION
      SELECT inner._id FROM tree
        CROSS JOIN block AS inner INDEXED BY idx_block_container_sequence ON inner.container = tree._id
    )
    SELECT _id FROM tree`;
}
