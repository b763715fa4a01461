import type { ActionSurface } from "../../../../../shared/actions/action-capabilities.ts";
import type { BlockWithDatastore } from "../../vault-query/fetch-blocks-by-id.ts";
import { excerptOf } from "../../vault-query/shorten-content.ts";
import { toIsoText } from "../../vault-query/to-research-hit.ts";

export interface RefineFilters {
  readonly datastoreId?: number | undefined;
  /** ISO 8601 text, like `beforeDate`: of the last change. */
  readonly afterDate?: string | undefined;
  readonly beforeDate?: string | undefined;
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
  readonly matchedFilters: readonly string[];
}

export interface RefineSearchResult {
  /** The latest first. */
  readonly matchingBlocks: readonly RefinedBlock[];
  readonly totalInput: number;
  readonly totalMatches: number;
  readonly appliedFilters: readonly string[];
  readonly excludedCount: number;
}

interface AppliedFilter {
  readonly name: string;
  readonly label: string;
  passes(found: BlockWithDatastore): boolean;
}

const DEFAULT_LIMIT = 20;

export function refineFoundBlocks(
  blocks: Iterable<BlockWithDatastore>,
  { blockIds, filters, limit = DEFAULT_LIMIT }: RefineSearchRequest,
): RefineSearchResult {
  const applied = describeFilters(filters);
  const matchedFilters = applied.map(({ name }) => name);
  const matching: { readonly mtime: number; readonly refined: RefinedBlock }[] = [];
  let excludedCount = 0;
  for (const found of blocks) {
    const { block, datastore } = found;
    if (!applied.every((filter) => filter.passes(found))) {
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
  const newestFirst = matching.toSorted((one, other) => other.mtime - one.mtime);
  return {
    matchingBlocks: newestFirst.slice(0, limit).map(({ refined }) => refined),
    totalInput: blockIds.length,
    totalMatches: matching.length,
    appliedFilters: applied.map(({ label }) => label),
    excludedCount,
  };
}

export function refineToNothing({ blockIds }: Pick<RefineSearchRequest, "blockIds">): RefineSearchResult {
  return {
    matchingBlocks: [],
    totalInput: blockIds.length,
    totalMatches: 0,
    appliedFilters: [],
    excludedCount: 0,
  };
}

function describeFilters({
  datastoreId,
  afterDate,
  beforeDate,
  contentContains,
}: RefineFilters): AppliedFilter[] {
  const filters: AppliedFilter[] = [];
  const add = (name: string, label: string, passes: AppliedFilter["passes"]) =>
    filters.push({ name, label, passes });
  if (datastoreId !== undefined) {
    add("datastore", `datastore=${datastoreId}`, ({ datastore }) => datastore._id === datastoreId);
  }
  if (afterDate !== undefined) {
    const time = Date.parse(afterDate);
    add("afterDate", `after=${afterDate}`, ({ block }) => block.mtime >= time);
  }
  if (beforeDate !== undefined) {
    const time = Date.parse(beforeDate);
    add("beforeDate", `before=${beforeDate}`, ({ block }) => block.mtime <= time);
  }
  if (contentContains !== undefined) {
    const text = toComparable(contentContains);
    const label = `contains="${contentContains}"`;
    add("contentContains", label, ({ block }) => toComparable(block.content).includes(text));
  }
  return filters;
}

/** An accent may be stored with its letter or behind it. */
const toComparable = (text: string): string => text.normalize("NFC").toLowerCase();
