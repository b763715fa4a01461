/*
 * Answers, inside the vault, which blocks pass a set of filters and how many there are. Both
 * queries join the reader's visibility with the filters and their time condition into one block
 * scope, which then drives the listing or the counts. Listing also leaves out project-internal
 * datastores and turns the found ids into hits with their places, whereas counting includes those
 * datastores.
 */
import type { UiFilter, UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { ResearchHit } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { buildBlockScope, countBlocks } from "../../data-grid/queries/block-filters.ts";
import { allOf, isNotAmong } from "../../data-grid/queries/ui-filters.ts";
import type { ReadingScope } from "../../reading-scope/reading-scope.ts";
import { isVisible } from "../../reading-scope/visible-blocks.ts";
import { findHiddenDatastores } from "../../reading-scope/visible-datastores.ts";
import { findProjectInternalDatastores } from "../../search/full-text/search-vault-texts.ts";
import { fetchBlocksById } from "../fetch-blocks-by-id.ts";
import { markContinued } from "../reading/continue-texts.ts";
import { joinRepetitions } from "../reading/find-repetitions.ts";
import { placeTexts } from "../reading/place-texts.ts";
import { toResearchHit } from "../to-research-hit.ts";
import { countEntriesOf } from "./entries-of-blocks.ts";
import { listTexts } from "./list-texts.ts";
import { takeOwnTime } from "./take-own-time.ts";
import { leavesOutUndated } from "./undated-left-out.ts";

export interface FilteredBlocksRequest {
  readonly filters: readonly UiFilter[];
  readonly sort: UiSort;
  readonly limit: number;
  readonly offset: number;
  readonly reader: ReadingScope;
}

export interface FilteredBlocks {
  readonly hits: readonly ResearchHit[];
  /** Whether there are more behind these. */
  readonly hasMore: boolean;
  /** Those that the reader may know of, but whose blocks belong to an editor. */
  readonly projectInternal: readonly number[];
  /** Whether entries are missing whose date nobody knows. */
  readonly isUndatedLeftOut: boolean;
}

export interface BlockCount extends Pick<FilteredBlocks, "isUndatedLeftOut"> {
  readonly total: number;
  /** To how many notes, mails, chats and the like they belong. */
  readonly entries: number;
}

export interface BlockCountRequest extends Pick<FilteredBlocksRequest, "filters" | "reader"> {}

/** What the actions that filter and count ask of a vault. Each runs in the vault's thread. */
export const FILTER_QUERIES = { filteredBlocks, blockCount, projectInternalDatastores };

/** Those that the reader may know of. */
function projectInternalDatastores(
  db: QueryConnection,
  { reader }: Pick<FilteredBlocksRequest, "reader">,
): number[] {
  const hidden = findHiddenDatastores(db.raw, reader);
  // Hidden datastores are removed, or the answer would reveal ids that the reader may not know of.
  return [...findProjectInternalDatastores(db)].filter((id) => !hidden.has(id));
}

function filteredBlocks(db: QueryConnection, request: FilteredBlocksRequest): FilteredBlocks {
  const { filters, sort, limit, offset, reader } = request;
  const hidden = findHiddenDatastores(db.raw, reader);
  const internal = [...findProjectInternalDatastores(db)];
  // Built once and used twice: for the scope, and for judging whether undated entries are missing.
  // Both then speak of the same blocks.
  const shown = allOf([isVisible(db.raw, reader), isNotAmong("block.datastore", internal)]);
  // Conditions on time are taken out of the filters and come back as `isInTime`, so the scope
  // needs both parts.
  const { others, isInTime } = takeOwnTime(db, filters);
  const scope = buildBlockScope(db, others, allOf([shown, isInTime]));
  // Asks for one text more than the page holds. With limit 50, a 51st tells that more follow,
  // without a separate count.
  const listed = listTexts(db, scope, sort, { limit: limit + 1, offset });
  // The extra text is cut off first, so it can't get into this page's hits.
  const ids = joinRepetitions(db, listed.slice(0, limit));
  const places = placeTexts(db, ids, reader);
  const blocks = markContinued(db, fetchBlocksById(db.raw, ids), reader);
  // The fields of `toResearchHit` come last and win over those of the place. `hasMore` looks at
  // `listed`, since joining repetitions may leave fewer ids than were listed.
  return {
    hits: blocks.map((found) => ({ ...places.get(found.block._id), ...toResearchHit(found) })),
    hasMore: listed.length > limit,
    projectInternal: internal.filter((id) => !hidden.has(id)),
    isUndatedLeftOut: leavesOutUndated(db, filters, shown),
  };
}

function blockCount(db: QueryConnection, { filters, reader }: BlockCountRequest): BlockCount {
  // Project-internal datastores aren't taken out here, so a total can exceed the number of blocks
  // that `filteredBlocks` lists for the same filters.
  const shown = isVisible(db.raw, reader);
  const { others, isInTime } = takeOwnTime(db, filters);
  const scope = buildBlockScope(db, others, allOf([shown, isInTime]));
  // Both counts use the same scope, so `entries` are those to which the blocks in `total` belong.
  // The check for undated ones gets the whole `filters`, including those on time.
  return {
    total: countBlocks(db, scope),
    entries: countEntriesOf(db, scope),
    isUndatedLeftOut: leavesOutUndated(db, filters, shown),
  };
}
