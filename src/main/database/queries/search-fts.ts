/*
 * Runs a full-text search in a worker thread and turns the rows into hits that say where they
 * matched. searchFTS checks rights, counts the query against the database, and builds the
 * expression and the order before anything is read. buildSearch then composes one statement that
 * fetches the source row, its rank and a snippet of both indexed columns. Afterwards toHit
 * compares the row with the search terms to name the matching columns and to choose the snippet.
 */
import { type RawBuilder, sql } from "kysely";
import { messageOf } from "../../libs/message-of.ts";
import type { DatabaseAPI } from "../database-api.ts";
import { DatabaseAPIError } from "../database-errors.ts";
import type { TableDefinition } from "../tables/table-definition.ts";
import { checkFtsSorts, type FtsSort } from "./check-fts-sorts.ts";
import { extractFtsSearchTerms } from "./extract-fts-search-terms.ts";
import { type FtsMatches, findFtsMatches } from "./find-fts-matches.ts";
import { buildFtsExpression, type FtsConditions, type FtsQueryMode, matchingRows } from "./fts-query.ts";
import type { FtsNormalization } from "./normalize-fts-operator-query.ts";
import { readInThread } from "./read-in-thread.ts";

/** 0 is the block's content, 1 the text of its properties. */
export type FtsSnippetColumn = 0 | 1;

export interface FtsSearchOptions extends FtsConditions {
  readonly queryMode?: FtsQueryMode;
  readonly limit?: number;
  readonly offset?: number;
  /** Without it the snippet comes from the column that matched. */
  readonly snippetColumn?: FtsSnippetColumn;
  readonly highlightStart?: string;
  readonly highlightEnd?: string;
  readonly ellipsis?: string;
  readonly snippetTokens?: number;
  /** Without any, the best match comes first. */
  readonly sorts?: readonly FtsSort[];
}

export interface FtsSearchHit<Row = Record<string, unknown>> extends FtsMatches {
  readonly row: Row;
  readonly snippet: string;
  /** The smaller, the better the match. */
  readonly rank: number;
  readonly snippetColumn: FtsSnippetColumn;
}

/**
 * Operator mode may rewrite what was typed, so its results come with the tags that tell the caller
 * what was changed.
 */
export interface FtsOperatorResult<Row = Record<string, unknown>> {
  readonly results: FtsSearchHit<Row>[];
  readonly normalizations: readonly FtsNormalization[];
}

/** A source row with what the full-text index says of it. No column of ours begins with "$". */
type FoundRow = Record<string, unknown> & {
  readonly $rank: number;
  readonly $contentSnippet: string;
  readonly $propertySnippet: string;
};

/**
 * Finds the rows whose indexed text matches, with the place that matched. It is for full-text tables of any database,
 * within the rights and quotas of whoever asks. What people and agents search for in blocks is found by `find-texts.ts`.
 */
export async function searchFTS<Row = Record<string, unknown>>(
  api: DatabaseAPI,
  database: string,
  ftsTable: string,
  sourceTable: TableDefinition,
  query: string,
  options: FtsSearchOptions & { readonly queryMode: "operator" },
): Promise<FtsOperatorResult<Row>>;
export async function searchFTS<Row = Record<string, unknown>>(
  api: DatabaseAPI,
  database: string,
  ftsTable: string,
  sourceTable: TableDefinition,
  query: string,
  options?: FtsSearchOptions & { readonly queryMode?: "phrase" },
): Promise<FtsSearchHit<Row>[]>;
export async function searchFTS(
  api: DatabaseAPI,
  database: string,
  ftsTable: string,
  sourceTable: TableDefinition,
  query: string,
  options: FtsSearchOptions = {},
): Promise<FtsOperatorResult | FtsSearchHit[]> {
  // Both tables are checked, since a hit hands out the whole source row and not just what the
  // index holds. A refused search ends here, before it is counted.
  api.checkTableAccess(database, ftsTable, "read");
  api.checkTableAccess(database, sourceTable.name, "read");
  api.trackQuery(database, "read");
  const connection = api.get(database);
  const isOperatorMode = options.queryMode === "operator";
  const { expression, normalizations } = buildFtsExpression(query, options.queryMode);
  // Built outside the try block, so that an invalid sort field is reported as such and not as
  // FTS_SEARCH_ERROR.
  const order = buildOrder(ftsTable, sourceTable, options.sorts);
  try {
    const statement = buildSearch(ftsTable, sourceTable, expression, order, options);
    const rows = await readInThread(connection, statement);
    // Words excluded with NOT are no places to show, so operator mode keeps the positive ones.
    // Phrase mode has a single term: "The Cat " becomes "the cat". An empty term is dropped,
    // because every text contains it and both columns would seem to match.
    const terms = isOperatorMode
      ? extractFtsSearchTerms(expression).positive
      : [query.trim().toLowerCase()].filter(Boolean);
    const results = rows.map((row) => toHit(row, terms, options.snippetColumn));
    return isOperatorMode ? { results, normalizations } : results;
  } catch (error) {
    throw new DatabaseAPIError(`FTS5 search failed: ${messageOf(error)}`, "FTS_SEARCH_ERROR", error);
  }
}

function buildOrder(
  ftsTable: string,
  { name }: TableDefinition,
  sorts: readonly FtsSort[] = [],
): RawBuilder<unknown> {
  // Ascending, as a smaller rank is a better match.
  if (sorts.length === 0) return sql`${sql.table(ftsTable)}.rank`;
  checkFtsSorts(sorts);
  const terms = sorts.map(({ field, direction }) => {
    // Names and directions cannot be bound as values. The field has passed checkFtsSorts and is
    // quoted as an identifier, and the direction becomes one of two fixed keywords.
    return sql`${sql.ref(`${name}.${field}`)} ${direction === "desc" ? sql`DESC` : sql`ASC`}`;
  });
  return sql.join(terms);
}

function buildSearch(
  ftsTable: string,
  sourceTable: TableDefinition,
  expression: string,
  order: RawBuilder<unknown>,
  options: FtsSearchOptions,
): RawBuilder<FoundRow> {
  const { limit = 20, offset = 0, snippetTokens = 32 } = options;
  const { highlightStart = "<mark>", highlightEnd = "</mark>", ellipsis = "..." } = options;
  const index = sql.table(ftsTable);
  // Bound in the order in which snippet() takes them after the column: start mark, end mark,
  // ellipsis, number of tokens.
  const marks = sql`${highlightStart}, ${highlightEnd}, ${ellipsis}, ${snippetTokens}`;
  // Both snippets are read for every row, because toHit decides which one is shown only when the
  // matching columns are known.
  return sql`
    SELECT ${sql.table(sourceTable.name)}.*, ${index}.rank AS "$rank",
      snippet(${index}, 0, ${marks}) AS "$contentSnippet",
      snippet(${index}, 1, ${marks}) AS "$propertySnippet"
    ${matchingRows(ftsTable, sourceTable, expression, options)}
    ORDER BY ${order}
    LIMIT ${limit} OFFSET ${offset}`;
}

/**
 * Takes the "$" columns off, so that the row given out holds the source table's columns alone.
 */
function toHit(
  { $rank, $contentSnippet, $propertySnippet, ...row }: FoundRow,
  terms: readonly string[],
  wantedColumn?: FtsSnippetColumn,
): FtsSearchHit {
  const matches = findFtsMatches(row, terms);
  // A wanted column 0 must survive, hence ?? and not ||. If both columns matched, the properties
  // win, and if neither holds a term as it stands, the content is shown.
  const snippetColumn = wantedColumn ?? (matches.matchedColumns.includes("property_text") ? 1 : 0);
  const snippet = snippetColumn === 1 ? $propertySnippet : $contentSnippet;
  return { row, snippet, rank: $rank, snippetColumn, ...matches };
}
