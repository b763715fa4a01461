import { type RawBuilder, sql } from "kysely";
import { excludeProjectInternalRows } from "../../../database/queries/exclude-project-internal-rows.ts";
import { isOutside } from "../../data-grid/queries/datastores-in-deletion.ts";
import { allOf, type MaybeCondition } from "../../data-grid/queries/ui-filters.ts";
import type { BlockSearch } from "./search-matches.ts";

/** Whether any search may find the block. The id is that of a block or of its row in the full-text index. */
export function isFindable(
  { inDeletion = [] }: Pick<BlockSearch, "inDeletion">,
  id: RawBuilder<unknown> = sql.ref("block._id"),
): MaybeCondition {
  return allOf([excludeProjectInternalRows(id), isOutside(inDeletion, id)]);
}
