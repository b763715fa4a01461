import type { FtsSearchRequest } from "../../../../../shared/data-grid/data-grid-requests.ts";
import type { UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import { comparedQuery } from "../../../../../shared/search/compared-text.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import {
  type FtsNormalization,
  normalizeFtsOperatorQuery,
} from "../../../database/queries/normalize-fts-operator-query.ts";
import { explainFailure } from "./explain-failure.ts";
import { findEntries, findNear } from "./find-entries.ts";
import {
  findFittingPassages,
  findSpelled,
  type PassageSearch,
  sumUpPassages,
} from "./find-fitting-passages.ts";
import { type MatchPage, type PageRange, sortBlocks } from "./search-matches.ts";
import { listSpelledWords, readSearchTree, type SearchTree, wantedTermsOf } from "./search-tree.ts";

export interface TextSearch extends PassageSearch {
  /** As somebody typed it: words, "phrases", beginnings* and AND, OR, NOT between them. */
  readonly query: string;
  /** Without it, first the passages that hold all words, then what holds them in several passages. */
  readonly finds?: FtsSearchRequest["finds"];
  /** Whether to count all even if the page is full. Otherwise the count only tells that there are more. */
  readonly countsAll?: boolean;
}

export interface FoundTexts extends MatchPage {
  /** What the texts hold, or some of it. */
  readonly terms: readonly string[];
  readonly normalizations: readonly FtsNormalization[];
}

interface FoundPage extends MatchPage {
  readonly spelled: SearchTree;
}

type FindPage = (
  db: QueryConnection,
  search: Omit<TextSearch, "query">,
  typed: SearchTree,
  sorts: readonly UiSort[],
  page: PageRange,
) => FoundPage;

/**
 * A page of the blocks that somebody searches for by words, the best first unless they are sorted. Every search for words
 * ends here, whoever asks.
 */
export function findTexts(
  db: QueryConnection,
  { query, ...search }: TextSearch,
  sorts: readonly UiSort[],
  page: PageRange,
): FoundTexts {
  const { expression, normalizations } = normalizeFtsOperatorQuery(comparedQuery(query));
  const typed = readSearchTree(expression);
  const find = { passages: findFittingPassages, entries: findOnlyEntries, near: findOnlyNear, all: findAll };
  const findPage: FindPage = find[search.finds ?? "all"];
  const { spelled, ...found } = findPage(db, search, typed, sorts, page);
  return { ...found, terms: wantedTermsOf(spelled), normalizations };
}

/** First the passages, then the entries, unless they are sorted among each other. */
const findAll: FindPage = (db, search, typed, sorts, page) => {
  if (sorts.length > 0) return findAllSorted(db, search, typed, sorts, page);
  const passages = findFittingPassages(db, search, typed, sorts, page);
  const { ranked, totalCount, isEstimated } = passages;
  const isFull = page.offset + page.limit < totalCount;
  if (isEstimated || (isFull && !search.countsAll)) return passages;
  const { ids, spelled } = findEntries(db, search, typed, passages);
  const start = Math.max(page.offset - totalCount, 0);
  const others = ids.slice(start, start + page.limit - ranked.length);
  return { ranked: [...ranked, ...others.map(withoutRank)], totalCount: totalCount + ids.length, spelled };
};

const findAllSorted: FindPage = (db, search, typed, sorts, page) => {
  // Nothing else is found in several passages, and to rank what is sorted would be in vain.
  if (listSpelledWords(typed).length === 0) return findFittingPassages(db, search, typed, sorts, page);
  const passages = sumUpPassages(db, search, typed);
  const { ids, spelled } = findEntries(db, search, typed, passages);
  const found = findSpelled(db, { ...search, others: ids }, passages.spelled, sorts, page);
  return { ...found, spelled };
};

const findOnlyEntries: FindPage = (db, search, typed, sorts, page) => {
  const passages = sumUpPassages(db, search, typed);
  return takePage(db, findEntries(db, search, typed, passages), sorts, page);
};

/** Nothing where something holds all words. */
const findOnlyNear: FindPage = (db, search, typed, sorts, page) => {
  const passages = sumUpPassages(db, search, typed);
  const isFound = passages.totalCount > 0 || findEntries(db, search, typed, passages).ids.length > 0;
  return takePage(db, isFound ? { ids: [], spelled: typed } : findNear(db, search, typed), sorts, page);
};

function takePage(
  db: QueryConnection,
  { ids, spelled }: { readonly ids: readonly number[]; readonly spelled: SearchTree },
  sorts: readonly UiSort[],
  page: PageRange,
): FoundPage {
  const wanted =
    sorts.length > 0
      ? explainFailure("search", () => sortBlocks(db, ids, sorts, page))
      : ids.slice(page.offset, page.offset + page.limit);
  return { ranked: wanted.map(withoutRank), totalCount: ids.length, spelled };
}

/** What is found in several passages can't be compared by rank, and comes behind all others. */
const withoutRank = (_id: number) => ({ _id, rank: 0 });
