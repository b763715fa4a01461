import { keepPreviousData, type QueryKey, useInfiniteQuery } from "@tanstack/react-query";
import { useEffect, useEffectEvent, useState } from "react";
import { useVault } from "../queries/vault-context.ts";
import { isSecondStep } from "./place.ts";
import { findPage, type HitPage, type Page, type Search, searchVault } from "./search-vault.ts";

const PAGE = 100;

interface FoundPages extends Pick<Page, "view"> {
  readonly queryKey: QueryKey;
  /** How many finds are shown at first. */
  readonly firstLimit: number;
  readonly isEnabled: boolean;
  readonly keptMs?: number;
  /** In place of a search for the words. */
  readonly searchOtherwise?: ((signal: AbortSignal) => Promise<HitPage>) | undefined;
}

/**
 * The pages of a search so far. The earlier search's stay until the first one is there. What holds all words only in
 * several passages is asked for at once where other finds don't fill the page, and shown behind them.
 */
export function useFoundPages(search: Search, { queryKey, view, ...options }: FoundPages) {
  const { id: database } = useVault();
  const pages = useInfiniteQuery({
    queryKey,
    queryFn: ({ signal, pageParam: from }) => {
      if (from) return findPage(database, search, { view, signal, from, limit: PAGE });
      return (
        options.searchOtherwise?.(signal) ??
        searchVault(database, search, { view, signal, limit: options.firstLimit })
      );
    },
    initialPageParam: undefined as HitPage["next"],
    getNextPageParam: ({ next }) => next,
    placeholderData: keepPreviousData,
    enabled: options.isEnabled,
    ...(options.keptMs && { gcTime: options.keptMs }),
  });
  const { data, error, isFetching, isPlaceholderData } = pages;
  /** What was there when somebody had enough. */
  const [enough, setEnough] = useState<typeof data>();
  const hasSecondStep =
    options.isEnabled && !isPlaceholderData && !error && isSecondStep(data?.pages.at(-1)?.next);
  const isUnfinished = hasSecondStep && data !== enough;
  // The end of a short list asks for more as well.
  const fetchMore = () => void pages.fetchNextPage({ cancelRefetch: false });
  const goOn = useEffectEvent(fetchMore);
  useEffect(() => {
    if (isUnfinished && !isFetching) goOn();
  }, [isUnfinished, isFetching]);
  return {
    ...pages,
    isUnfinished,
    isEndedEarly: hasSecondStep && !isUnfinished && !isFetching,
    fetchMore,
    endHere: () => setEnough(data),
  };
}
