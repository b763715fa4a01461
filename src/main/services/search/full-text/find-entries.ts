import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { findEntryMatches, findNearMatches } from "./entry-matches.ts";
import { explainFailure } from "./explain-failure.ts";
import type { FoundPassages, PassageSearch } from "./find-fitting-passages.ts";
import { areWords, findOtherAccents } from "./find-other-accents.ts";
import { join, listSpelledWords, type SearchTree } from "./search-tree.ts";

export interface FoundEntries {
  /** Their passages that hold the words. */
  readonly ids: readonly number[];
  /** The search as the texts spell its words. */
  readonly spelled: SearchTree;
}

/** What holds all words in several passages, beside the passages that hold all of them. With OR or NOT, nothing does. */
export function findEntries(
  db: QueryConnection,
  search: PassageSearch,
  typed: SearchTree,
  passages: Pick<FoundPassages, "spelled" | "totalCount">,
): FoundEntries {
  const find = (spelled: SearchTree): FoundEntries => {
    const words = listSpelledWords(spelled);
    const ids = words.length > 0 ? explainFailure("search", () => findEntryMatches(db, search, words)) : [];
    return { ids, spelled };
  };
  const found = find(passages.spelled);
  const isAnswer = !search.isForPeople || passages.totalCount > 0 || found.ids.length > 0;
  if (isAnswer || listSpelledWords(typed).length === 0) return found;
  return find(respellEach(db, typed, () => true));
}

/** Where nothing holds all words, what holds most of the rarest. */
export function findNear(db: QueryConnection, search: PassageSearch, typed: SearchTree): FoundEntries {
  const isUnknown = (word: SearchTree) => Boolean(search.isForPeople) && !areWords(db, word);
  const spelled = explainFailure("search", () => respellEach(db, typed, isUnknown));
  return {
    ids: explainFailure("search", () => findNearMatches(db, search, listSpelledWords(spelled))),
    spelled,
  };
}

/** No text has all words, so that each is looked up by itself. */
function respellEach(
  db: QueryConnection,
  typed: SearchTree,
  isWanted: (word: SearchTree) => boolean,
): SearchTree {
  const words = listSpelledWords(typed);
  if (words.length === 0) return typed;
  return join(
    "all",
    words.map((word) => (isWanted(word) && findOtherAccents(db, word, true)) || word),
  );
}
