import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { ownTime } from "../../../database/vault/schema/own-time.ts";
import { fetchVisibleBlocks, type VisibleBlocksRequest } from "../../reading-scope/fetch-visible-blocks.ts";
import {
  type RefineSearchRequest,
  type RefineSearchResult,
  refineFoundBlocks,
} from "../../search/full-text/refine-found-blocks.ts";
import { placeTexts } from "../reading/place-texts.ts";

// A thousand whole texts at once may not fit into memory.
const BLOCKS_AT_ONCE = 50;

const OWN_TIME_OF_BLOCK = `SELECT ${ownTime("block")} FROM block WHERE _id = ?`;

/** What the reader may not see counts like what isn't there. */
export function refineVisibleBlocks(
  db: QueryConnection,
  request: RefineSearchRequest & VisibleBlocksRequest,
): RefineSearchResult {
  const findOwnTime = db.raw.prepare<[number], number>(OWN_TIME_OF_BLOCK).pluck();
  const refined = refineFoundBlocks(readVisibleBlocks(db, request), request, (id) => findOwnTime.get(id)!);
  const places = placeTexts(
    db,
    refined.matchingBlocks.map(({ id }) => id),
  );
  const matchingBlocks = refined.matchingBlocks.map((block) => ({ ...block, ...places.get(block.id) }));
  return { ...refined, matchingBlocks };
}

function* readVisibleBlocks(db: QueryConnection, { blockIds, reader }: VisibleBlocksRequest) {
  const ids = [...new Set(blockIds)];
  for (let start = 0; start < ids.length; start += BLOCKS_AT_ONCE) {
    yield* fetchVisibleBlocks(db, { blockIds: ids.slice(start, start + BLOCKS_AT_ONCE), reader });
  }
}
