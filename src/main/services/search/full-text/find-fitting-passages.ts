import { type CompiledQuery, sql } from "kysely";
import type { UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { remember } from "../../data-grid/queries/read-summary.ts";
import { allOf, type MaybeCondition } from "../../data-grid/queries/ui-filters.ts";
import { explainFailure } from "./explain-failure.ts";
import { areWords, findOtherAccents } from "./find-other-accents.ts";
import { findInPortions, takesLongToRank } from "./portioned-matches.ts";
import {
  type BlockSearch,
  findMatches,
  findSortedTexts,
  type MatchPage,
  type PageRange,
} from "./search-matches.ts";
import { planSearch, toExpression } from "./search-plan.ts";
import { replaceTerms, type SearchTree } from "./search-tree.ts";

export interface PassageSearch extends Omit<BlockSearch, "expression"> {
  /** In which time a find has to lie. The title of its entry, and the people there, count whenever they were written. */
  readonly isInTime?: MaybeCondition;
  /** The only entries with anything in this time, where somebody knows them. */
  readonly entries?: readonly number[] | undefined;
}

export interface PassageSummary {
  readonly totalCount: number;
  /** The search as the texts spell its words. */
  readonly spelled: SearchTree;
}

export interface FoundPassages extends MatchPage, PassageSummary {}

/** A page of the blocks that fit the search by themselves, the best first unless they are sorted. */
export function findFittingPassages(
  db: QueryConnection,
  search: PassageSearch,
  typed: SearchTree,
  sorts: readonly UiSort[],
  page: PageRange,
): FoundPassages {
  let found: FoundPassages | undefined;
  const { spelled } = rememberSummary(db, search, typed, () => {
    found = findPage(db, search, typed, sorts, page);
    return found;
  });
  return found ?? findSpelled(db, search, spelled, sorts, page);
}

/** How many blocks fit the search by themselves. Whoever asks for what else there is has most often seen them already. */
export function sumUpPassages(db: QueryConnection, search: PassageSearch, typed: SearchTree): PassageSummary {
  return rememberSummary(db, search, typed, () => findPage(db, search, typed, [], { limit: 0, offset: 0 }));
}

function rememberSummary(
  db: QueryConnection,
  search: PassageSearch,
  typed: SearchTree,
  find: () => FoundPassages,
): PassageSummary {
  const [summary] = remember(db, nameSearch(db, search, typed), () => {
    const { totalCount, spelled } = find();
    return [{ totalCount, spelled }];
  });
  return summary!;
}

/** Tells one search from others, for what is remembered of it. */
export function nameSearch(
  db: QueryConnection,
  { scope, isInTime, isInText, inDeletion = [], isForPeople = false }: PassageSearch,
  typed: SearchTree,
): CompiledQuery {
  const search = JSON.stringify([typed, inDeletion, isForPeople, isInText]);
  return sql`${search} ${scope ?? sql``}, ${isInTime ?? sql``}`.compile(db.compose);
}

function findPage(
  db: QueryConnection,
  search: PassageSearch,
  typed: SearchTree,
  sorts: readonly UiSort[],
  page: PageRange,
): FoundPassages {
  const find = (spelled: SearchTree) => findSpelled(db, search, spelled, sorts, page);
  const found = find(typed);
  const isFound = found.totalCount > 0;
  if (!search.isForPeople || (isFound && areWords(db, typed))) return found;
  // Whoever finds nothing in one place looks for the same in another.
  const [respelled] = remember(
    db,
    sql`accents ${JSON.stringify([typed, isFound])}`.compile(db.compose),
    () => [explainFailure("search", () => findOtherAccents(db, typed, { keepsTyped: isFound }))],
  );
  const again = respelled && find(respelled);
  return again?.totalCount ? again : found;
}

/** As `findFittingPassages`, with nothing but the words of the search. */
export function findSpelled(
  db: QueryConnection,
  search: PassageSearch,
  spelled: SearchTree,
  sorts: readonly UiSort[],
  page: PageRange,
): FoundPassages {
  return { ...explainFailure("search", () => findMatchPage(db, search, spelled, sorts, page)), spelled };
}

function findMatchPage(
  db: QueryConnection,
  search: PassageSearch,
  spelled: SearchTree,
  sorts: readonly UiSort[],
  page: PageRange,
): MatchPage {
  const tree = search.isInText ? replaceTerms(spelled, (term) => ({ ...term, isInText: true })) : spelled;
  const { indexed, condition } = planSearch(db, tree);
  const others = allOf([search.isInTime, condition]);
  const scope = allOf([search.scope, others]);
  const narrowed = { ...search, scope, isByDatastore: Boolean(search.isByDatastore) && !others };
  if (sorts.length > 0) {
    return indexed
      ? findMatches(db, { ...narrowed, expression: toExpression(indexed) }, sorts, page)
      : findSortedTexts(db, narrowed, sorts, page);
  }
  const isLong = takesLongToRank(db, tree);
  return condition || isLong
    ? findInPortions(db, { ...narrowed, tree, indexed, isLong }, page)
    : findMatches(db, { ...narrowed, expression: toExpression(tree) }, sorts, page);
}
