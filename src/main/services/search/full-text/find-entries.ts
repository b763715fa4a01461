import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { rememberWhole } from "../../data-grid/queries/read-summary.ts";
import { findEntryMatches, findNearMatches, type Respell } from "./entry-matches.ts";
import { explainFailure } from "./explain-failure.ts";
import { nameSearch, type PassageSearch, type PassageSummary } from "./find-fitting-passages.ts";
import { areWords, findOtherAccents, findSpellingsIn } from "./find-other-accents.ts";
import { join, listSpelledWords, type SearchTree } from "./search-tree.ts";

export interface FoundInEntries {
  /** Their passages that hold the words. */
  readonly ids: readonly number[];
  /** The search as the texts spell its words. */
  readonly spelled: SearchTree;
}

/** Nobody looks through so many to get to what holds the words less closely together. */
export const MANY_PASSAGES = 50_000;

/** What holds all words in several passages, beside the passages that hold all of them. With OR or NOT, nothing does. */
export function findEntries(
  db: QueryConnection,
  search: PassageSearch,
  typed: SearchTree,
  passages: PassageSummary,
): FoundInEntries {
  const { spelled } = passages;
  const words = listSpelledWords(spelled);
  if (words.length === 0 || passages.totalCount > MANY_PASSAGES) return { ids: [], spelled };
  const { sql, parameters } = nameSearch(db, search, typed);
  return rememberWhole(db, JSON.stringify(["entries", sql, parameters]), () => {
    const ids = explainFailure("search", () => findEntryMatches(db, search, words));
    const isAnswer = !search.isForPeople || passages.totalCount > 0 || ids.length > 0;
    return isAnswer ? { ids, spelled } : findWithOtherAccents(db, search, typed);
  });
}

/** Each word is looked up by itself, as no text has all of them. */
function findWithOtherAccents(db: QueryConnection, search: PassageSearch, typed: SearchTree): FoundInEntries {
  const spellings: SearchTree[] = [];
  const respell: Respell = (word, entries) => {
    const spelled = (entries && findSpellingsIn(db, word, entries)) ?? findSpellings(db, word);
    spellings.push(spelled);
    return spelled;
  };
  const ids = explainFailure("search", () => findEntryMatches(db, search, listSpelledWords(typed), respell));
  return { ids, spelled: join("all", spellings) };
}

/** Where nothing holds all words, what holds most of the rarest. */
export function findNear(db: QueryConnection, search: PassageSearch, typed: SearchTree): FoundInEntries {
  return explainFailure("search", () => {
    const words = listSpelledWords(typed).map((word) =>
      search.isForPeople && !areWords(db, word) ? findSpellings(db, word) : word,
    );
    return { ids: findNearMatches(db, search, words), spelled: join("all", words) };
  });
}

function findSpellings(db: QueryConnection, word: SearchTree): SearchTree {
  return findOtherAccents(db, word, { keepsTyped: true }) ?? word;
}
