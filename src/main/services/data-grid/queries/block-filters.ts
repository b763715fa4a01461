import { sql } from "kysely";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { searchedText } from "../../../database/vault/schema/searched-text.ts";
import { NAVIGATION_CONDITION } from "../../../database/vault/schema/vault-indexes.ts";
import { buildDateCondition, isDateField } from "./block-dates.ts";
import { BLOCK_ENTITY, toBlockColumn, UI_TO_STORAGE_FIELD_MAP } from "./block-entity.ts";
import { buildTextSearch, type TextLookup, type TextSearch } from "./block-text-search.ts";
import { type BlockIndex, blocksBy } from "./blocks-by.ts";
import { buildBookmarkCondition, isBookmarkField, passesOnlyBookmarks } from "./bookmark-filters.ts";
import { countRows } from "./count-rows.ts";
import { findDatastoresInDeletion, isOutside } from "./datastores-in-deletion.ts";
import { listBeginnings } from "./entry-beginnings.ts";
import { FOLDER_FIELD, findByFolder } from "./folder-filter.ts";
import { buildWordsCondition, listFoundEntries, WORDS_FIELD } from "./found-entries.ts";
import { findPhrase, PHRASE_FIELD } from "./found-phrase.ts";
import { listFewBlocks } from "./list-few-blocks.ts";
import { listConversation } from "./mail-conversation.ts";
import { listThread } from "./post-thread.ts";
import { readSummary } from "./read-summary.ts";
import { SELECT_ENTRIES_HOLDING_ENTRIES, SELECT_FOLDERS, WITHOUT_FOLDERS_FIELD } from "./select-folders.ts";
import { isWithinTopmost, selectTree, WITHIN_FIELD } from "./select-tree.ts";
import { toColumnFilter } from "./table-fields.ts";
import { buildTakingPlaceCondition, TAKING_PLACE_FIELD } from "./taking-place.ts";
import { buildTimeCondition } from "./time-condition.ts";
import {
  allOf,
  buildExpressionCondition,
  buildWhereClause,
  isAmong,
  isNotAmong,
  isTextOperator,
  type MaybeCondition,
} from "./ui-filters.ts";

/** The blocks that pass the filters of a list. */
export interface BlockScope {
  /** Tells whether a block passes. Every block does where there is none. */
  readonly condition: MaybeCondition;
  /** The same for finding them all: it may name their ids, or look up texts in the text index. */
  readonly search: MaybeCondition;
  /** Whether the search names ids. */
  readonly isList: boolean;
  /** The index that the search has to use: SQLite's planner would pass it over. */
  readonly index: BlockIndex | undefined;
  /** The columns by which an index holds them, and no others, in order. */
  readonly orderedBy: readonly string[];
  /** For counting them in the text index, where that alone finds them. */
  readonly textIndexCondition?: MaybeCondition;
  /** Tells how many they are, where that is quicker than counting them. */
  readonly count?: (() => number) | undefined;
}

/** Filters by more than a block's columns. */
const LISTING_FIELDS = [
  "navTreeOnly",
  "conversationOf",
  "threadOf",
  "beginningOf",
  FOLDER_FIELD,
  WITHIN_FIELD,
  WITHOUT_FOLDERS_FIELD,
  WORDS_FIELD,
  PHRASE_FIELD,
  TAKING_PLACE_FIELD,
];

/** An index of times of creation tells these without a look at the block. */
const BY_CREATION = ["ctime", "datastore", "is_entry", WITHOUT_FOLDERS_FIELD];

interface FilterParts {
  readonly filter: UiFilter;
  readonly condition: MaybeCondition;
  /** For finding the blocks that pass this filter. */
  readonly search?: TextSearch | undefined;
}

/** Whether blocks can be filtered by it. */
export function isBlockFilterField(field: string): boolean {
  const isListed = LISTING_FIELDS.includes(field) || isBookmarkField(field) || isDateField(field);
  return isListed || Object.hasOwn(BLOCK_ENTITY.table.columns, toBlockColumn(field));
}

export function buildBlockScope(
  db: QueryConnection,
  filters: readonly UiFilter[],
  condition?: MaybeCondition,
): BlockScope {
  const scope = buildShownScope(db, filters);
  if (!condition) return scope;
  return {
    condition: allOf([scope.condition, condition]),
    search: allOf([scope.search, condition]),
    isList: scope.isList,
    index: scope.index,
    orderedBy: [],
  };
}

function buildShownScope(db: QueryConnection, filters: readonly UiFilter[]): BlockScope {
  const scope = buildFilteredScope(db, filters);
  const datastores = findDatastoresInDeletion(db, filters);
  if (datastores.length === 0) return scope;
  const isShown = isOutside(datastores);
  const countIn = (value: number) =>
    countBlocks(db, buildFilteredScope(db, [...filters, { field: "datastoreId", operator: "eq", value }]));
  return {
    ...scope,
    condition: allOf([scope.condition, isShown]),
    search: allOf([scope.search, isShown]),
    count: () => datastores.reduce((count, id) => count - countIn(id), countBlocks(db, scope)),
  };
}

function buildFilteredScope(db: QueryConnection, filters: readonly UiFilter[]): BlockScope {
  const parts = filters.map((filter) => buildParts(db, filter, filters)).filter(({ condition }) => condition);
  const lookups = parts.flatMap(({ search }) => search?.lookup ?? []);
  const [only, ...others] = parts.filter(({ filter }) => filter.field !== WITHOUT_FOLDERS_FIELD);
  const ids = others.length === 0 ? only?.search?.ids : undefined;
  return {
    condition: allOf(parts.map(({ condition }) => condition)),
    search: allOf(parts.map(buildSearch)),
    isList: parts.some(({ search }) => search?.ids),
    index: findIndex(parts),
    orderedBy: findOrders(parts),
    textIndexCondition: lookups.length === parts.length ? buildTextIndexCondition(lookups) : undefined,
    count: ids && (() => countWithout(ids, lookups)),
  };
}

function countWithout(ids: readonly number[], lookups: readonly TextLookup[]): number {
  const counted = new Set(ids);
  const leftOut = lookups.flatMap(({ exceptIds = [] }) => exceptIds.filter((id) => counted.has(id)));
  return ids.length - leftOut.length;
}

/** For finding the blocks that pass the filters, also in datastores that are being deleted; none where all do. */
export function buildBlockCondition(db: QueryConnection, filters: readonly UiFilter[]): MaybeCondition {
  return buildFilteredScope(db, filters).search;
}

export function countBlocks(db: QueryConnection, scope: BlockScope): number {
  const { search, index, textIndexCondition, count } = scope;
  if (count) return count();
  return textIndexCondition
    ? countRows(db, "fts_block", textIndexCondition)
    : countRows(db, blocksBy(index), search);
}

/** Some are quicker to find, or others altogether, where the others are known. */
function buildParts(db: QueryConnection, filter: UiFilter, others: readonly UiFilter[]): FilterParts {
  const { field } = filter;
  if (field === FOLDER_FIELD) return buildFolderParts(db, filter, others);
  if (field === WORDS_FIELD) return buildWordsParts(db, filter, others);
  if (field === PHRASE_FIELD) return buildPhraseParts(db, filter, others);
  if (field === "navTreeOnly") return { filter, condition: sql`(${sql.raw(NAVIGATION_CONDITION)})` };
  if (field === "conversationOf") return buildListParts(filter, listConversation(db, Number(filter.value)));
  if (field === "threadOf") return buildListParts(filter, listThread(db, Number(filter.value)));
  if (field === "beginningOf") return buildListParts(filter, listBeginnings(db, filter.value));
  if (field === WITHIN_FIELD) return buildTreeParts(db, filter);
  if (field === WITHOUT_FOLDERS_FIELD) return buildFolderlessParts(db, filter, others);
  if (field === TAKING_PLACE_FIELD) return { filter, condition: buildTakingPlaceCondition(db, filter) };
  if (isBookmarkField(field)) return buildBookmarkParts(db, filter);
  if (isDateField(field)) return { filter, condition: buildDateCondition(filter) };
  const columnFilter = toColumnFilter(filter, UI_TO_STORAGE_FIELD_MAP);
  // Spelled out, SQLite knows the indexes of entries by it.
  if (isAboutEntries(columnFilter)) return { filter: columnFilter, condition: sql`block.is_entry = 1` };
  const isAboutText = columnFilter.field === "content" && isTextOperator(columnFilter.operator);
  const condition = isAboutText
    ? buildExpressionCondition(sql.raw(searchedText("block")), columnFilter)
    : (buildTimeCondition(columnFilter) ??
      buildWhereClause(BLOCK_ENTITY.table, [columnFilter], BLOCK_ENTITY.allowedColumns));
  const search = buildTextSearch(db, columnFilter, condition);
  const isContained = columnFilter.operator === "contains" && search;
  return { filter: columnFilter, condition: isContained ? toCondition(search) : condition, search };
}

/** Whether a bookmark passes takes long to tell, so that a list remembers it. */
function buildBookmarkParts(db: QueryConnection, filter: UiFilter): FilterParts {
  const condition = buildBookmarkCondition(filter);
  if (!condition || !passesOnlyBookmarks(filter)) return { filter, condition };
  const passing = sql<{ _id: number }>`SELECT _id FROM ${blocksBy("idx_block_bookmark")} WHERE ${condition}`;
  return { filter, condition, search: { ids: listFewBlocks(db, passing) } };
}

/** Only entries lie in folders: their parts are neither in one nor outside of it. */
function buildFolderParts(db: QueryConnection, filter: UiFilter, others: readonly UiFilter[]): FilterParts {
  const datastore = others
    .map((other) => toColumnFilter(other, UI_TO_STORAGE_FIELD_MAP))
    .find(isAboutDatastore)?.value;
  const found = findByFolder(db, filter, datastore);
  if (!found) return { filter, condition: undefined };
  if (!found.isOpposite) return buildListParts(filter, found.ids);
  return { filter, condition: allOf([sql`block.is_entry = 1`, isNotAmong("block._id", found.ids)]) };
}

function buildTreeParts(db: QueryConnection, filter: UiFilter): FilterParts {
  const blockId = Number(filter.value);
  const isWithin = isWithinTopmost(db, blockId);
  if (isWithin) return { filter, condition: isWithin };
  const tree = selectTree(blockId);
  return {
    filter,
    condition: sql`block._id IN (${tree})`,
    search: { ids: listFewBlocks(db, sql`SELECT _id FROM (${tree})`) },
  };
}

/** Most folders are no entries: a list of entries needn't name them. */
function buildFolderlessParts(
  db: QueryConnection,
  filter: UiFilter,
  others: readonly UiFilter[],
): FilterParts {
  const isOfEntries = others
    .map((other) => toColumnFilter(other, UI_TO_STORAGE_FIELD_MAP))
    .some(isAboutEntries);
  const folders = isOfEntries ? SELECT_ENTRIES_HOLDING_ENTRIES : SELECT_FOLDERS;
  const ids = readSummary(db, folders.compile(db.compose)).map(({ _id }) => _id);
  return { filter, condition: isNotAmong("block._id", ids), search: { lookup: { exceptIds: ids } } };
}

/** Of a list of sources, what stands elsewhere doesn't matter: not even how it spells the words. */
function buildWordsParts(db: QueryConnection, filter: UiFilter, others: readonly UiFilter[]): FilterParts {
  const filters = others.map((other) => toColumnFilter(other, UI_TO_STORAGE_FIELD_MAP));
  const datastores = filters.filter(({ field }) => field === "datastore");
  const scope = buildWhereClause(BLOCK_ENTITY.table, datastores, BLOCK_ENTITY.allowedColumns);
  // Trees remember by themselves what was found.
  const ids = filters.some(isAboutEntries) ? listFoundEntries(db, filter, scope) : undefined;
  return ids ? buildListParts(filter, ids) : { filter, condition: buildWordsCondition(db, filter, scope) };
}

function buildPhraseParts(db: QueryConnection, filter: UiFilter, others: readonly UiFilter[]): FilterParts {
  const document = others.find(({ field }) => field === WITHIN_FIELD);
  const isWithin = document && buildSearch(buildTreeParts(db, document));
  return buildListParts(filter, findPhrase(db, filter, isWithin, Number(document?.value)));
}

function buildListParts(filter: UiFilter, ids: readonly number[]): FilterParts {
  return { filter, condition: isAmong("block._id", ids), search: { ids } };
}

const buildSearch = ({ condition, search }: FilterParts): MaybeCondition =>
  (search && toCondition(search)) ?? condition;

const toCondition = ({ ids, condition }: TextSearch): MaybeCondition =>
  condition ?? (ids && isAmong("block._id", ids));

function buildTextIndexCondition(lookups: readonly TextLookup[]): MaybeCondition {
  const expression = lookups.flatMap((lookup) => lookup.expression ?? []).join(" AND ");
  if (expression === "") return undefined;
  const exceptIds = lookups.flatMap((lookup) => lookup.exceptIds ?? []);
  return allOf([sql`fts_block MATCH ${expression}`, isNotAmong("rowid", exceptIds)]);
}

function findIndex(parts: readonly FilterParts[]): BlockIndex | undefined {
  if (parts.some(({ search }) => search?.ids)) return undefined;
  const filters = parts.map(({ filter }) => filter);
  const has = (field: string, ...operators: readonly string[]) =>
    filters.some((filter) => filter.field === field && operators.includes(filter.operator));
  if (filters.some(isAboutNavigation)) {
    return filters.some(isAboutDatastore) ? "idx_block_nav_tree" : "idx_block_nav_mtime";
  }
  if (filters.some(passesOnlyBookmarks)) return "idx_block_bookmark";
  if (has("container", "isNull") && filters.some(isAboutDatastore)) return "idx_block_top_level";
  const isByCreation = filters.every(({ field }) => BY_CREATION.includes(field));
  if (!isByCreation || !has("ctime", "gt", "gte", "lt", "lte", "between")) return undefined;
  return filters.some(isAboutDatastore) ? "idx_block_datastore_ctime" : "idx_block_ctime";
}

function findOrders(parts: readonly FilterParts[]): readonly string[] {
  // To leave out some blocks by their ids disturbs no order.
  const filters = parts.map(({ filter }) => filter).filter(({ field }) => field !== WITHOUT_FOLDERS_FIELD);
  if (filters.every(isAboutDatastore)) return ["mtime", "ctime"];
  const isOrdered = [isAboutDatastore, isAboutEntries, isAboutNavigation];
  return filters.every((filter) => isOrdered.some((isAbout) => isAbout(filter))) ? ["mtime"] : [];
}

function isAboutDatastore({ field, operator }: UiFilter): boolean {
  return field === "datastore" && operator === "eq";
}

function isAboutEntries({ field, operator, value }: UiFilter): boolean {
  return field === "is_entry" && operator === "eq" && Number(value) === 1;
}

function isAboutNavigation({ field }: UiFilter): boolean {
  return field === "navTreeOnly";
}
