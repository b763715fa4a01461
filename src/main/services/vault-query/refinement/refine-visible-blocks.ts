import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import {
  type RefineSearchRequest,
  type RefineSearchResult,
  refineFoundBlocks,
} from "../../search/full-text/refine-found-blocks.ts";
import { fetchVisibleBlocks, type VisibleBlocksRequest } from "../fetch-visible-blocks.ts";

/** What the reader may not see counts like what isn't there. */
export function refineVisibleBlocks(
  db: QueryConnection,
  request: RefineSearchRequest & VisibleBlocksRequest,
): RefineSearchResult {
  return refineFoundBlocks(fetchVisibleBlocks(db, request), request);
}
