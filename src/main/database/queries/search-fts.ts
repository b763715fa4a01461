import { type RawBuilder, sql } from "kysely";
import { messageOf } from "../../libs/message-of.ts";
import type { DatabaseAPI } from "../database-api.ts";
import { DatabaseAPIError } from "../database-errors.ts";
import type { TableDefinition } from "../tables/table-definition.ts";
import { extractFtsSearchTerms } from "./extract-fts-search-terms.ts";
import { findPropertyMatches, type PropertyMatch } from "./find-property-matches.ts";
import { buildFtsExpression, type FtsConditions, type FtsQueryMode, matchingRows } from "./fts-query.ts";
import type { FtsNormalization } from "./normalize-fts-operator-query.ts";
import { readInThread } from "./read-in-thread.ts";

/** Columns of blocks by which a list can be sorted. */
const SORTABLE_FIELDS = [
  "_id",
  "source_uid",
  "content",
  "sequence",
  "ctime",
  "mtime",
  "structure_type",
  "is_boundary",
  "is_entry",
  "datastore",
  "container",
  "root_id",
];

/** 0 is the block's content, 1 the text of its properties. */
export type FtsSnippetColumn = 0 | 1;

export interface FtsSort {
  readonly field: string;
  readonly direction: "asc" | "desc";
}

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

export interface FtsSearchHit<Row = Record<string, unknown>> {
  readonly row: Row;
  readonly snippet: string;
  /** The smaller, the better the match. */
  readonly rank: number;
  readonly snippetColumn: FtsSnippetColumn;
  readonly matchedColumns: readonly MatchedColumn[];
  readonly propertyMatches: readonly PropertyMatch[];
}

export interface FtsOperatorResult<Row = Record<string, unknown>> {
  readonly results: FtsSearchHit<Row>[];
  readonly normalizations: readonly FtsNormalization[];
}

type MatchedColumn = "content" | "property_text";

/** A source row with what the full-text index says of it. No column of ours begins with "$". */
type FoundRow = Record<string, unknown> & {
  readonly $rank: number;
  readonly $contentSnippet: string;
  readonly $propertySnippet: string;
};

/** Finds the rows whose indexed text matches, with the place that matched. */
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
  api.checkTableAccess(database, ftsTable, "read");
  api.checkTableAccess(database, sourceTable.name, "read");
  api.trackQuery(database, "read");
  const connection = api.get(database);
  const isOperatorMode = options.queryMode === "operator";
  const { expression, normalizations } = buildFtsExpression(query, options.queryMode);
  const order = buildOrder(ftsTable, sourceTable, options.sorts);
  try {
    const statement = buildSearch(ftsTable, sourceTable, expression, order, options);
    const rows = await readInThread(connection, statement);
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
  if (sorts.length === 0) return sql`${sql.table(ftsTable)}.rank`;
  const terms = sorts.map(({ field, direction }) => {
    if (!SORTABLE_FIELDS.includes(field)) {
      throw new Error(`Invalid sort field: "${field}". Allowed fields: ${SORTABLE_FIELDS.join(", ")}`);
    }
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
  const marks = sql`${highlightStart}, ${highlightEnd}, ${ellipsis}, ${snippetTokens}`;
  return sql`
    SELECT ${sql.table(sourceTable.name)}.*, ${index}.rank AS "$rank",
      snippet(${index}, 0, ${marks}) AS "$contentSnippet",
      snippet(${index}, 1, ${marks}) AS "$propertySnippet"
    ${matchingRows(ftsTable, sourceTable, expression, options)}
    ORDER BY ${order}
    LIMIT ${limit} OFFSET ${offset}`;
}

function toHit(
  { $rank, $contentSnippet, $propertySnippet, ...row }: FoundRow,
  terms: readonly string[],
  wantedColumn?: FtsSnippetColumn,
): FtsSearchHit {
  const matchedColumns = (["content", "property_text"] as const).filter((column) => {
    const text = row[column];
    return typeof text === "string" && containsAny(text.toLowerCase(), terms);
  });
  const hasPropertyMatch = matchedColumns.includes("property_text");
  const snippetColumn = wantedColumn ?? (hasPropertyMatch ? 1 : 0);
  return {
    row,
    snippet: snippetColumn === 1 ? $propertySnippet : $contentSnippet,
    rank: $rank,
    snippetColumn,
    matchedColumns,
    propertyMatches: hasPropertyMatch ? findPropertyMatches(row.metadata, terms) : [],
  };
}

function containsAny(text: string, terms: readonly string[]): boolean {
  return terms.some((term) => text.includes(term));
}
