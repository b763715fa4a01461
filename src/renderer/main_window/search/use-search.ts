import { useQuery, useQueryClient } from "@tanstack/react-query";
import { useStore } from "../bridge/store.ts";
import { featureFlags } from "../queries/feature-flags.ts";
import { queryClient } from "../queries/query-client.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { hasMeaning, searchByMeaning } from "./search-by-meaning.ts";
import { searchNear } from "./search-near.ts";
import { hasFindableWord, saysWhatMustBeThere } from "./search-text.ts";
import { countFinds, type Search, stopSearch } from "./search-vault.ts";
import { useFoundPages } from "./use-found-pages.ts";

const FIRST_PAGE = 40;
/** Who comes back from reading finds the list as it was. */
const KEPT_MS = 30 * 60_000;
/** A model takes longer than the next letter, and services on the internet get no half words. */
const TYPING_PAUSE_MS = 400;
const FRESH_MS = 30_000;
const VIEW = "search";
const NEAR_VIEW = "search-near";
const COUNT_VIEW = "search-count";
const MEANING_VIEW = "search-by-meaning";

export const isSearchable = ({ text, near }: Search): boolean => near !== undefined || hasFindableWord(text);

/** The pages of a search by word, or of what is close to an entry. */
export function useSearch(search: Search) {
  const { id: database } = useVault();
  const queries = useQueryClient();
  const { near } = search;
  const queryKey = [QueryFamily.CONTENT, database, near === undefined ? VIEW : NEAR_VIEW, search];
  const pages = useFoundPages(search, {
    queryKey,
    view: VIEW,
    firstLimit: FIRST_PAGE,
    isEnabled: isSearchable(search),
    keptMs: KEPT_MS,
    ...(near !== undefined && {
      searchOtherwise: (signal) => searchNear(database, { ...search, near }, { view: VIEW, signal }),
    }),
  });
  const stop = async () => {
    pages.endHere();
    await queries.cancelQueries({ queryKey });
    await stopSearch(database, VIEW);
  };
  return { ...pages, stop };
}

/** How many entries a search by word finds, once it has found the first. */
export function useFindCount(search: Search, isWanted: boolean) {
  const { id: database } = useVault();
  return useQuery({
    queryKey: [QueryFamily.CONTENT, database, COUNT_VIEW, search],
    queryFn: async ({ signal }) => {
      await new Promise((resolve) => setTimeout(resolve, TYPING_PAUSE_MS));
      signal.throwIfAborted();
      return countFinds(database, search, COUNT_VIEW);
    },
    enabled: isWanted,
    gcTime: KEPT_MS,
  }).data;
}

/** Once what was in the way of the meaning is gone. */
export async function searchAgainByMeaning(vaultId: string): Promise<void> {
  const searches = [MEANING_VIEW, NEAR_VIEW].map((view) => [QueryFamily.CONTENT, vaultId, view]);
  await Promise.all(searches.map((queryKey) => queryClient.invalidateQueries({ queryKey })));
}

/** What is found by word and by meaning at once, which takes longer. Nothing for searches that are about words. */
export function useJoinedAnswer(search: Search) {
  const { id: database } = useVault();
  const isOn = useStore(featureFlags)["embedding-enabled"] === true;
  const queries = useQueryClient();
  const { text, near, isNewestFirst } = search;
  const isForWords = isNewestFirst || saysWhatMustBeThere(text);
  const queryKey = [QueryFamily.CONTENT, database, MEANING_VIEW, search];
  const answer = useQuery({
    queryKey,
    queryFn: async ({ signal }) => {
      await new Promise((resolve) => setTimeout(resolve, TYPING_PAUSE_MS));
      signal.throwIfAborted();
      return searchByMeaning(database, { ...search, view: MEANING_VIEW, signal });
    },
    // What was in the way may be gone.
    staleTime: ({ state }) => (state.data?.lack ? 0 : FRESH_MS),
    enabled: isOn && near === undefined && !isForWords && hasMeaning(text),
    gcTime: KEPT_MS,
  });
  const stop = async () => {
    await queries.cancelQueries({ queryKey });
    await stopSearch(database, MEANING_VIEW);
  };
  return { ...answer, stop };
}
