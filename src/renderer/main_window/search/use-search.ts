import { keepPreviousData, useInfiniteQuery } from "@tanstack/react-query";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { hasFindableWord } from "./search-text.ts";
import { type Search, searchVault } from "./search-vault.ts";

const FIRST_PAGE = 40;
const PAGE = 100;
/** Who comes back from reading finds the list as it was. */
const KEPT_MS = 30 * 60_000;

/** The pages of a search so far. The earlier search's stay until the first one is there. */
export function useSearch(search: Search) {
  const { id: database } = useVault();
  return useInfiniteQuery({
    queryKey: [QueryFamily.CONTENT, database, "search", search],
    queryFn: ({ signal, pageParam: offset }) =>
      searchVault(database, search, {
        ...{ view: "search", signal, offset },
        limit: offset === 0 ? FIRST_PAGE : PAGE,
      }),
    initialPageParam: 0,
    getNextPageParam: ({ nextOffset }) => nextOffset,
    placeholderData: keepPreviousData,
    enabled: hasFindableWord(search.text),
    gcTime: KEPT_MS,
  });
}
