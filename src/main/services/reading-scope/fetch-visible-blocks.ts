import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { type BlockWithDatastore, fetchBlocksById } from "../vault-query/fetch-blocks-by-id.ts";
import type { ReadingScope } from "./reading-scope.ts";
import { findHiddenBlocks } from "./visible-blocks.ts";

export interface VisibleBlocksRequest {
  readonly blockIds: readonly number[];
  readonly reader: ReadingScope;
}

/** The blocks that the reader may see, in the order of their ids. */
export function fetchVisibleBlocks(
  db: QueryConnection,
  { blockIds, reader }: VisibleBlocksRequest,
): BlockWithDatastore[] {
  const hidden = findHiddenBlocks(db.raw, reader, blockIds);
  return fetchBlocksById(
    db.raw,
    blockIds.filter((id) => !hidden.has(id)),
  );
}
