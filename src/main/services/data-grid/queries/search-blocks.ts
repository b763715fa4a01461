import type {
  FtsSearchRequest,
  FtsSearchResponse,
} from "../../../../../shared/data-grid/data-grid-requests.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { checkFtsSorts } from "../../../database/queries/check-fts-sorts.ts";
import { extractFtsSearchTerms } from "../../../database/queries/extract-fts-search-terms.ts";
import { findFtsMatches } from "../../../database/queries/find-fts-matches.ts";
import { buildFtsExpression } from "../../../database/queries/fts-query.ts";
import { findMatches, type RankedBlock } from "../../search/full-text/search-matches.ts";
import { toBlockColumn } from "./block-entity.ts";
import { findDatastoresInDeletion } from "./datastores-in-deletion.ts";
import { loadBlocks } from "./load-blocks.ts";
import { loadNameLookupContext } from "./name-lookup-context.ts";
import { buildSearchScope } from "./search-scope.ts";
import { createSnippets, type SnippetStyle } from "./search-snippets.ts";
import { toUiBlockBatch } from "./ui-block.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.services.datagrid-query");

/** The blocks whose text or properties match, the best match first unless the request sorts them. */
export function executeFTSSearch(db: QueryConnection, request: FtsSearchRequest): FtsSearchResponse {
  const { query, sorts, pagination, filters = {}, snippetColumn = 0, snippetTokens = 32 } = request;
  const { highlightStart = "<mark>", highlightEnd = "</mark>" } = request;
  const columnSorts = sorts.map(({ field, direction }) => ({ field: toBlockColumn(field), direction }));
  const scope = buildSearchScope(db, filters);
  if (scope === null) return { data: [], totalCount: 0, hasMore: false };
  checkFtsSorts(columnSorts);
  const { expression, normalizations } = buildFtsExpression(query, "operator");
  const inDeletion = findDatastoresInDeletion(db);
  const search = { expression, scope, isByDatastore: !filters.timeRange, inDeletion };
  const { ranked, totalCount } = findMatches(db, search, columnSorts, pagination);
  const hasMore = pagination.offset + ranked.length < totalCount;
  return {
    data: toHits(db, ranked, expression, { snippetColumn, snippetTokens, highlightStart, highlightEnd }),
    totalCount,
    hasMore,
    ...(hasMore && { nextOffset: pagination.offset + pagination.limit }),
    ...(normalizations.length > 0 && { normalizations: [...normalizations] }),
  };
}

function toHits(
  db: QueryConnection,
  ranked: readonly RankedBlock[],
  expression: string,
  style: SnippetStyle,
): FtsSearchResponse["data"] {
  if (ranked.length === 0) return [];
  const ranks = new Map(ranked.map(({ _id, rank }) => [_id, rank]));
  const stored = loadBlocks(db, [...ranks.keys()]);
  const storedById = new Map(stored.map((block) => [block._id, block]));
  const snippets = createSnippets(stored, expression, style);
  const terms = extractFtsSearchTerms(expression).positive;
  const { valid, invalid } = toUiBlockBatch(stored, loadNameLookupContext(db));
  if (invalid.length > 0) {
    logger.warn("[FTS] Some rows failed storageToUi transform", { count: invalid.length });
  }
  return valid.map((row) => {
    const { matchedColumns, propertyMatches } = findFtsMatches({ ...storedById.get(row._id)! }, terms);
    return {
      row,
      snippet: snippets.get(row._id) ?? "",
      rank: ranks.get(row._id)!,
      snippetColumn: style.snippetColumn,
      matchedColumns: [...matchedColumns],
      propertyMatches: [...propertyMatches],
    };
  });
}
