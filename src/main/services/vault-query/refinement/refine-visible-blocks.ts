import { sql } from "kysely";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { OWN_TIME, timeOrNull } from "../../data-grid/queries/time-condition.ts";
import { anyOf } from "../../data-grid/queries/ui-filters.ts";
import { fetchVisibleBlocks, type VisibleBlocksRequest } from "../../reading-scope/fetch-visible-blocks.ts";
import {
  type FoundTime,
  type RefineSearchRequest,
  type RefineSearchResult,
  refineFoundBlocks,
} from "../../search/full-text/refine-found-blocks.ts";
import { IS_TABLE_ROW, isOfUndatedEntry } from "../filtering/undated-left-out.ts";
import { findContinued } from "../reading/continue-texts.ts";
import { placeTexts } from "../reading/place-texts.ts";
import { excerptOf } from "../shorten-content.ts";

// A thousand whole texts at once may not fit into memory.
const BLOCKS_AT_ONCE = 50;

/** What the reader may not see counts like what isn't there. */
export function refineVisibleBlocks(
  db: QueryConnection,
  request: RefineSearchRequest & VisibleBlocksRequest,
): RefineSearchResult {
  const refined = refineFoundBlocks(readVisibleBlocks(db, request), request, (id, field) => {
    const time = sql`coalesce(${sql.raw(timeOrNull(field))}, 0)`;
    const isUndated = anyOf([isOfUndatedEntry(field), field === OWN_TIME ? IS_TABLE_ROW : undefined]);
    const query = sql<FoundTime>`
      SELECT ${time} AS time, ${isUndated} AS isUndated FROM block WHERE _id = ${id}`;
    return db.get(query.compile(db.compose))!;
  });
  const ids = refined.matchingBlocks.map(({ id }) => id);
  const places = placeTexts(db, ids, request.reader);
  const continued = findContinued(db, ids, request.reader);
  const matchingBlocks = refined.matchingBlocks.map((block) => ({
    ...block,
    ...places.get(block.id),
    ...(continued.has(block.id) && { excerpt: excerptOf(`${block.excerpt} …`) }),
  }));
  return { ...refined, matchingBlocks };
}

function* readVisibleBlocks(db: QueryConnection, { blockIds, reader }: VisibleBlocksRequest) {
  const ids = [...new Set(blockIds)];
  for (let start = 0; start < ids.length; start += BLOCKS_AT_ONCE) {
    yield* fetchVisibleBlocks(db, { blockIds: ids.slice(start, start + BLOCKS_AT_ONCE), reader });
  }
}
