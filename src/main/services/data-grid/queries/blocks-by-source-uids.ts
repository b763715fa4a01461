import { sql } from "kysely";
import type { UiBlock } from "../../../../../shared/data-grid/ui-block.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { findDatastoresInDeletion, isOutside } from "./datastores-in-deletion.ts";
import { loadBlocks } from "./load-blocks.ts";
import { toUiBlocks } from "./to-ui-blocks.ts";
import { where } from "./ui-filters.ts";

/** Those of the ids by which the vault has a block. */
export function findSourceUids(db: QueryConnection, sourceUids: readonly string[]): string[] {
  return findFirstBlocks(db, sourceUids).map(({ source_uid: sourceUid }) => sourceUid);
}

/** The blocks in the order of their ids. Several datastores may hold a block of the same id: the oldest one counts. */
export function loadBlocksBySourceUids(db: QueryConnection, sourceUids: readonly string[]): UiBlock[] {
  const blockIds = findFirstBlocks(db, sourceUids).map(({ _id }) => _id);
  return toUiBlocks(db, loadBlocks(db, blockIds));
}

function findFirstBlocks(db: QueryConnection, sourceUids: readonly string[]) {
  const query = sql<{ _id: number; source_uid: string }>`
    SELECT min(block._id) AS _id, block.source_uid
    FROM json_each(${JSON.stringify(sourceUids)}) AS wanted CROSS JOIN block ON block.source_uid = wanted.value
    ${where(isOutside(findDatastoresInDeletion(db)))}
    GROUP BY wanted.key ORDER BY wanted.key`;
  return db.all(query.compile(db.compose));
}
