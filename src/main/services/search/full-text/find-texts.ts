import type { FtsSearchRequest } from "../../../../../shared/data-grid/data-grid-requests.ts";
import type { UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import {
  type FtsNormalization,
  normalizeFtsOperatorQuery,
} from "../../../database/queries/normalize-fts-operator-query.ts";
import { allOf } from "../../data-grid/queries/ui-filters.ts";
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
import { join, readSearchTree, type SearchTree, wantedTermsOf } from "./search-tree.ts";

export interface TextSearch extends Omit<BlockSearch, "expression"> {
  /** As somebody typed it: words, "phrases", beginnings* and AND, OR, NOT between them. */
  readonly query: string;
  /** Without it, first the passages that hold all words, then what holds them in several passages. */
  readonly finds?: FtsSearchRequest["finds"];
}

export interface FoundTexts extends MatchPage {
  /** What the texts hold, or some of it. */
  readonly terms: readonly string[];
  readonly normalizations: readonly FtsNormalization[];
}

/**
 * A page of the blocks whose text or properties hold what was searched for, the best first unless they are sorted. Every
 * search for words ends here, whoever asks.
 */
export function findTexts(
  db: QueryConnection,
  { query, ...search }: TextSearch,
  sorts: readonly UiSort[],
  page: PageRange,
): FoundTexts {
  if (search.finds && search.finds !== "passages") {
    return { ranked: [], totalCount: 0, terms: [], normalizations: [] };
  }
  // A zero character would end the expression.
  const { expression, normalizations } = normalizeFtsOperatorQuery(query.replaceAll("\0", " "));
  const typed = readSearchTree(expression);
  const find = (tree: SearchTree): MatchPage => {
    const { indexed, condition } = planSearch(db, tree);
    const scope = allOf([search.scope, condition]);
    const narrowed = { ...search, scope, isByDatastore: Boolean(search.isByDatastore) && !condition };
    if (sorts.length > 0) {
      return indexed
        ? findMatches(db, { ...narrowed, expression: toExpression(indexed) }, sorts, page)
        : findSortedTexts(db, narrowed, sorts, page);
    }
    return condition || takesLongToRank(db, tree)
      ? findInPortions(db, { ...narrowed, tree, indexed }, page)
      : findMatches(db, { ...narrowed, expression: toExpression(tree) }, sorts, page);
  };
  const answer = (tree: SearchTree) => ({
    ...explainFailure("search", () => find(tree)),
    terms: wantedTermsOf(tree),
    normalizations,
  });
  const found = answer(typed);
  const isAnswer = !search.isForPeople || (found.totalCount > 0 && areWords(db, typed));
  const respelled = isAnswer ? undefined : explainFailure("search", () => findOtherAccents(db, typed));
  if (!respelled) return found;
  return answer(found.totalCount > 0 ? join("any", [respelled, typed]) : respelled);
}
