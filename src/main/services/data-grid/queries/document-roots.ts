import { sql } from "kysely";
import type { BlockRow } from "../../../../../shared/data-grid/block-row.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { findDatastoresInDeletion, isOutside } from "./datastores-in-deletion.ts";
import { loadBlocks } from "./load-blocks.ts";
import { allOf, where } from "./ui-filters.ts";

const DEFAULT_LIMIT = 100;

/** The blocks at the top of the vault's trees, the newest first. */
export function queryRootDocuments(db: QueryConnection, limit: number = DEFAULT_LIMIT): BlockRow[] {
  const isRoot = allOf([sql`container IS NULL`, isOutside(findDatastoresInDeletion(db))]);
  const roots = sql<{ _id: number }>`
    SELECT _id FROM block INDEXED BY idx_block_container ${where(isRoot)} ORDER BY _id DESC LIMIT ${limit}`;
  const ids = db.all(roots.compile(db.compose)).map(({ _id }) => _id);
  return loadBlocks(db, ids);
}
