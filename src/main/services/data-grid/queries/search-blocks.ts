/*
 * Answers a full-text search over blocks with one page of hits. The filters become a scope of
 * datastores and a separate time condition, findTexts ranks and counts the matches, and toHits
 * turns the ids of the page into rows with excerpts and matched places. If the request wants
 * entries counted, the same search runs a second time, without sorts and from the start.
 */
import type {
  FoundEntries,
  FtsSearchRequest,
  FtsSearchResponse,
} from "../../../../../shared/data-grid/data-grid-requests.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { checkFtsSorts } from "../../../database/queries/check-fts-sorts.ts";
import { withReadableContent } from "../../../database/vault/readable-content.ts";
import { findMatchedPlaces } from "../../search/full-text/find-matched-places.ts";
import { findTexts, type TextSearch } from "../../search/full-text/find-texts.ts";
import { foundTextOf } from "../../search/full-text/take-excerpt.ts";
import { type SnippetStyle, takeSnippet } from "../../search/full-text/take-snippet.ts";
import type { RankedBlock } from "../../search/full-text/text-ranking.ts";
import { findQuoted } from "../../vault-query/reading/find-quoted.ts";
import { toBlockColumn } from "./block-entity.ts";
import { countFoundEntries } from "./count-found-entries.ts";
import { findDatastoresInDeletion } from "./datastores-in-deletion.ts";
import { loadBlocks } from "./load-blocks.ts";
import { loadNameLookupContext } from "./name-lookup-context.ts";
import { buildSearchScope, buildTimeRange } from "./search-scope.ts";
import { OWN_TIME } from "./time-condition.ts";
import { toUiBlockBatch } from "./ui-block.ts";

/** Whoever finds more doesn't want to know how many they are. */
const COUNTED_MATCHES = 5000;
/** They are ranked already, and tell whether there are many. */
const FIRST_MATCHES = 1000;

const logger = OTelLoggerFactory.getLogger("kestrune.services.datagrid-query");

/** The blocks whose text or properties match, the best match first unless the request sorts them. */
export function executeFTSSearch(db: QueryConnection, request: FtsSearchRequest): FtsSearchResponse {
  const { query, sorts, pagination, filters = {}, snippetColumn = 0, snippetTokens = 32 } = request;
  const { highlightStart = "<mark>", highlightEnd = "</mark>" } = request;
  const columnSorts = sorts.map(({ field, direction }) => ({ field: toBlockColumn(field), direction }));
  // The time goes apart from the places, which leaves the scope with nothing but datastores, as
  // isByDatastore says below.
  const { timeRange, ...places } = filters;
  const scope = buildSearchScope(db, places);
  // Here null means that no block can pass, whereas undefined would mean that nothing is
  // restricted.
  if (scope === null) return { data: [], totalCount: 0, hasMore: false };
  // A block's own time is worked out rather than read from a single column, so it bypasses the
  // check of sort fields.
  checkFtsSorts(columnSorts.filter(({ field }) => field !== OWN_TIME));
  const search = {
    query,
    scope,
    isInTime: buildTimeRange(timeRange),
    isByDatastore: true,
    inDeletion: findDatastoresInDeletion(db),
    isForPeople: request.isForPeople ?? false,
    ...(request.finds && { finds: request.finds }),
    countsAll: true,
  };
  const found = findTexts(db, search, columnSorts, pagination);
  const { ranked, totalCount, terms, normalizations } = found;
  // Counts the ranked matches, not the rows shown: a damaged block is missing from the data but
  // must not make the last page look unfinished. With 3 ranked, 3 in total and 2 rows, 0 + 3 < 3
  // is false.
  const hasMore = pagination.offset + ranked.length < totalCount;
  return {
    data: toHits(db, ranked, terms, snippetColumn, { snippetTokens, highlightStart, highlightEnd }),
    totalCount,
    hasMore,
    ...(hasMore && { nextOffset: pagination.offset + pagination.limit }),
    ...(request.countsEntries && { entries: countEntries(db, search, totalCount) }),
    ...(normalizations.length > 0 && { normalizations: [...normalizations] }),
  };
}

function countEntries(db: QueryConnection, search: TextSearch, totalCount: number): FoundEntries {
  // With 5000 matches all of them are read and isAll is true. With 5001 the best 1000 are taken,
  // and isAll is false.
  const limit = totalCount > COUNTED_MATCHES ? FIRST_MATCHES : COUNTED_MATCHES;
  const { ranked } = findTexts(db, search, [], { limit, offset: 0 });
  const ids = ranked.map(({ _id }) => _id);
  return { ...countFoundEntries(db, ids), isAll: ids.length === totalCount };
}

function toHits(
  db: QueryConnection,
  ranked: readonly RankedBlock[],
  terms: readonly string[],
  snippetColumn: number,
  style: SnippetStyle,
): FtsSearchResponse["data"] {
  if (ranked.length === 0) return [];
  // A Map keeps its keys as they were inserted, so the ids go to loadBlocks in the order of the
  // page.
  const ranks = new Map(ranked.map(({ _id, rank }) => [_id, rank]));
  const stored = loadBlocks(db, [...ranks.keys()]);
  // Excerpts are cut from the readable text and rows are made from the stored blocks, so that
  // markup stays in the row and out of the snippet.
  const textsById = new Map(withReadableContent(db.raw, stored).map((block) => [block._id, block]));
  const { valid, invalid } = toUiBlockBatch(stored, loadNameLookupContext(db));
  if (invalid.length > 0) {
    logger.warn("[FTS] Some rows failed storageToUi transform", { count: invalid.length });
  }
  const quoted = findQuoted(db, [...ranks.keys()], terms);
  return valid.map((row) => {
    // Rows and texts both derive from the same stored blocks, which is why the lookup by id is
    // asserted to succeed.
    const block = textsById.get(row._id)!;
    const { matchedColumns, propertyMatches } = findMatchedPlaces(block, terms);
    return {
      row: quoted.has(row._id) ? { ...row, isQuoted: true } : row,
      snippet: takeSnippet(
        snippetColumn === 1 ? block.property_text : foundTextOf(block, terms),
        terms,
        style,
      ),
      rank: ranks.get(row._id)!,
      snippetColumn,
      matchedColumns: [...matchedColumns],
      propertyMatches: [...propertyMatches],
    };
  });
}
