import type { BlockRow } from "../../../../../shared/data-grid/block-row.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { loadBlocks } from "./load-blocks.ts";

const DEFAULT_LIMIT = 100;

/** The blocks at the top of the vault's trees, the newest first. */
export function queryRootDocuments(db: QueryConnection, limit: number = DEFAULT_LIMIT): BlockRow[] {
  const roots = db.all<{ _id: number }>(
    "SELECT _id FROM block INDEXED BY idx_block_container WHERE container IS NULL ORDER BY _id DESC LIMIT ?",
    limit,
  );
  return loadBlocks(
    db,
    roots.map(({ _id }) => _id),
  );
}
