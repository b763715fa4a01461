import { type RawBuilder, sql } from "kysely";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { MaybeCondition } from "./ui-filters.ts";

/**
 * The datastores that are being deleted. Their blocks go little by little, but readers see none of them any more. Mostly
 * there are none, and queries stay as they are. Those that the filters leave out anyway are left out here too.
 */
export function findDatastoresInDeletion(db: QueryConnection, filters: readonly UiFilter[] = []): number[] {
  const rows = db.all<{ _id: number }>("SELECT _id FROM datastore WHERE status = 'deleting'");
  return rows.map(({ _id }) => _id).filter((id) => filters.every((filter) => letsThrough(filter, id)));
}

/**
 * None where there are no datastores. Looking up the block in their index disturbs none of the ways in which SQLite finds
 * blocks. The id is that of a block or of its row in the full-text index.
 */
export function isOutside(
  datastoreIds: readonly number[],
  id: RawBuilder<unknown> = sql.ref("block._id"),
): MaybeCondition {
  if (datastoreIds.length === 0) return undefined;
  return sql`NOT EXISTS (SELECT 1 FROM block AS doomed INDEXED BY idx_block_datastore
    WHERE doomed.datastore IN (${sql.join(datastoreIds)}) AND doomed._id = ${id})`;
}

/** Whether a document can't be read any more. */
export function isInDeletion(db: QueryConnection, blockId: number): boolean {
  const datastores = findDatastoresInDeletion(db);
  if (datastores.length === 0) return false;
  const block = db.get<{ datastore: number }>("SELECT datastore FROM block WHERE _id = ?", blockId);
  return block !== undefined && datastores.includes(block.datastore);
}

function letsThrough({ field, operator, value }: UiFilter, datastoreId: number): boolean {
  if (field !== "datastore" && field !== "datastoreId") return true;
  if (operator === "eq") return Number(value) === datastoreId;
  return (
    operator !== "in" ||
    !Array.isArray(value) ||
    value.length === 0 ||
    value.map(Number).includes(datastoreId)
  );
}
