/*
 * Narrows blocks that were found before by further conditions and reports the latest changed of
 * them, with counts that explain the rest. The filters of a request become a list of named tests,
 * and a block has to pass them all. Times come from a function the caller hands in, so nothing
 * here queries the database itself. Blocks that drop out merely because their time is unknown lead
 * to a limitation in the result.
 */
import type { ActionSurface } from "../../../../../shared/actions/action-capabilities.ts";
import { comparedText } from "../../../../../shared/search/compared-text.ts";
import { OWN_TIME, passesTime, readTimeBound } from "../../data-grid/queries/time-condition.ts";
import type { BlockWithDatastore } from "../../vault-query/fetch-blocks-by-id.ts";
import { limitUndated } from "../../vault-query/filtering/undated-limitation.ts";
import { excerptOf } from "../../vault-query/shorten-content.ts";
import { toIsoText } from "../../vault-query/to-research-hit.ts";

/**
 * A field left undefined sets no condition; the others all have to hold at once.
 */
export interface RefineFilters {
  readonly datastoreId?: number | undefined;
  /** ISO 8601 text, like `beforeDate`: of the last change. */
  readonly afterDate?: string | undefined;
  readonly beforeDate?: string | undefined;
  /** ISO 8601 text, like `datedBefore`: of when it was written, or when an appointment begins. */
  readonly datedAfter?: string | undefined;
  readonly datedBefore?: string | undefined;
  readonly contentContains?: string | undefined;
}

export interface RefineSearchRequest {
  /** What was found before. */
  readonly blockIds: readonly number[];
  readonly filters: RefineFilters;
  /** 20 without it. */
  readonly limit?: number | undefined;
  readonly vaultId?: string | undefined;
  readonly surface?: ActionSurface | undefined;
}

export interface RefinedBlock {
  readonly id: number;
  readonly excerpt: string;
  readonly datastoreName: string;
  readonly datastoreId: number;
  readonly modifiedAt: string;
  readonly createdAt: string;
  /**
   * The same list for every block of a result, since a block is only listed if it passes all
   * filters.
   */
  readonly matchedFilters: readonly string[];
}

export interface RefineSearchResult {
  /** The latest first. */
  readonly matchingBlocks: readonly RefinedBlock[];
  /**
   * Counts the ids of the request, not the blocks that were read, so it can exceed matches and
   * exclusions together.
   */
  readonly totalInput: number;
  /**
   * Counted before the limit cuts the list.
   */
  readonly totalMatches: number;
  readonly appliedFilters: readonly string[];
  readonly excludedCount: number;
  readonly limitations: readonly string[];
}

export interface FoundTime {
  /** 0 where there is none. */
  readonly time: number;
  /** Whether the block's entry has none either. */
  readonly isUndated: number;
}

/** The time that stands beside a block, or that of its last change. */
type FindTime = (blockId: number, field: typeof OWN_TIME | "mtime") => FoundTime;

/**
 * `name` is reported with each block, `label` once for the whole result, with the value that was
 * asked for.
 */
interface AppliedFilter {
  readonly name: string;
  readonly label: string;
  passes(found: BlockWithDatastore): boolean;
  /** For filters by time: whether nobody knows the block's. */
  isUndated?(found: BlockWithDatastore): boolean;
}

const DEFAULT_LIMIT = 20;

export function refineFoundBlocks(
  blocks: Iterable<BlockWithDatastore>,
  { blockIds, filters, limit = DEFAULT_LIMIT }: RefineSearchRequest,
  findTime: FindTime,
): RefineSearchResult {
  const applied = describeFilters(filters, findTime);
  const matchedFilters = applied.map(({ name }) => name);
  const matching: { readonly mtime: number; readonly refined: RefinedBlock }[] = [];
  let excludedCount = 0;
  let isUndatedLeftOut = false;
  for (const found of blocks) {
    const { block, datastore } = found;
    const failed = applied.filter((filter) => !filter.passes(found));
    if (failed.length > 0) {
      // Only a block that failed nothing but time filters, each for want of a time, counts as left
      // out undated. One that is also in the wrong datastore would be missing anyway: that filter
      // has no `isUndated`, which makes `every` false. One such block is enough to keep the flag
      // set.
      isUndatedLeftOut ||= failed.every((filter) => filter.isUndated?.(found));
      excludedCount++;
      continue;
    }
    const refined = {
      id: block._id,
      excerpt: excerptOf(block.content),
      datastoreName: datastore.name,
      datastoreId: datastore._id,
      modifiedAt: toIsoText(block.mtime),
      createdAt: toIsoText(block.ctime),
      matchedFilters,
    };
    matching.push({ mtime: block.mtime, refined });
  }
  // Sorted before the cut, so that the limit keeps the latest changes and not whatever was read
  // first. Blocks changed at the same time stay in the order in which they came.
  const newestFirst = matching.toSorted((one, other) => other.mtime - one.mtime);
  return {
    matchingBlocks: newestFirst.slice(0, limit).map(({ refined }) => refined),
    totalInput: blockIds.length,
    totalMatches: matching.length,
    appliedFilters: applied.map(({ label }) => label),
    excludedCount,
    limitations: limitUndated(isUndatedLeftOut),
  };
}

/**
 * The same shape of result where there is nothing to test: the ids still count as input, but none
 * as excluded.
 */
export function refineToNothing({ blockIds }: Pick<RefineSearchRequest, "blockIds">): RefineSearchResult {
  return {
    matchingBlocks: [],
    totalInput: blockIds.length,
    totalMatches: 0,
    appliedFilters: [],
    excludedCount: 0,
    limitations: [],
  };
}

/**
 * The order in which filters are added here is the order of the names and labels in the result.
 */
function describeFilters(
  { datastoreId, afterDate, beforeDate, datedAfter, datedBefore, contentContains }: RefineFilters,
  findTime: FindTime,
): AppliedFilter[] {
  const filters: AppliedFilter[] = [];
  const add = (name: string, label: string, passes: AppliedFilter["passes"]) =>
    filters.push({ name, label, passes });
  // Compared with undefined, so that an id of 0 would still filter.
  if (datastoreId !== undefined) {
    add("datastore", `datastore=${datastoreId}`, ({ datastore }) => datastore._id === datastoreId);
  }
  // Name, start of the label, operator and value of each time filter. The label also decides which
  // time is compared: with "dated-" in front it is the block's own time, otherwise that of its
  // last change. `datedBefore` thus tests `OWN_TIME` with "lte", and `beforeDate` tests "mtime"
  // with it.
  const bounds = [
    ["afterDate", "after", "gte", afterDate],
    ["beforeDate", "before", "lte", beforeDate],
    ["datedAfter", "dated-after", "gte", datedAfter],
    ["datedBefore", "dated-before", "lte", datedBefore],
  ] as const;
  for (const [name, label, operator, date] of bounds) {
    if (date === undefined) continue;
    const field = label.startsWith("dated-") ? OWN_TIME : "mtime";
    // Read once for each filter, not again for each block.
    const bound = readTimeBound(field, operator, date);
    filters.push({
      name,
      label: `${label}=${date}`,
      passes: ({ block }) => passesTime(findTime(block._id, field).time, bound),
      isUndated: ({ block }) => findTime(block._id, field).isUndated === 1,
    });
  }
  if (contentContains !== undefined) {
    // Both sides go through the same folding, or a difference in case or in how accents are stored
    // would hide a match. The search runs over `searched_text`, while the excerpt is taken from
    // `content`, so an excerpt need not show the text that was asked for.
    const text = toComparable(contentContains);
    const label = `contains="${contentContains}"`;
    add("contentContains", label, ({ block }) => toComparable(block.searched_text).includes(text));
  }
  return filters;
}

/** An accent may be stored with its letter or behind it. */
const toComparable = (text: string): string => comparedText(text).normalize("NFC").toLowerCase();
