/*
 * Turns the typed text into groups of entries for the palette. Commands are ranked at once, while
 * hits from the vault and one's own writings arrive later, so the result stays open as long as an
 * answer that could change its beginning is awaited. Once it is settled and every group is empty,
 * commands with a similar name take the place of all groups. The flags beside the groups tell how
 * far the search has come.
 */
import { useEffect, useEffectEvent } from "react";
import { useStore } from "../bridge/store.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { placeOfBlock } from "../reading/place-of-block.ts";
import { rememberSearch } from "../search/earlier-searches.ts";
import { HitLines } from "../search/hit-lines.tsx";
import { type Hit, textOf } from "../search/hits.ts";
import { type OwnWriting, useOwnWriting } from "../search/own-writing.ts";
import { OwnWritingLines } from "../search/own-writing-lines.tsx";
import { toResultRows } from "../search/result-rows.ts";
import { hasFindableWord } from "../search/search-text.ts";
import { stopSearch } from "../search/search-vault.ts";
import { useFoundPages } from "../search/use-found-pages.ts";
import { type Command, commandStore, listCommands } from "./commands.ts";
import type { Entry, EntryGroup } from "./entry.ts";
import { findSimilarCommands, rankCommands } from "./rank-commands.ts";
import { toEntry } from "./use-suggestions.tsx";

/**
 * Goes into the query and into stopSearch alike, which names the search to end by database and
 * view.
 */
const VIEW = "palette";
/**
 * Counted after the hits of one conversation or file were merged, so 24 asked hits may still give
 * fewer than 7 entries.
 */
const SHOWN_HITS = 7;
const SHOWN_WRITINGS = 4;
/** Some repeat others. */
const ASKED_HITS = 24;

interface Finds {
  readonly groups: EntryGroup[];
  /**
   * Also true while an answer that is already shown is fetched anew.
   */
  readonly isSearching: boolean;
  /** Something else may come first once the vault has answered. */
  readonly isUncertain: boolean;
  /** The vault was searched in vain. */
  readonly isNothingFound: boolean;
  /** Why the vault could not be searched. */
  readonly error: Error | null;
}

/** What the vault holds about the text and what was written here, then what is called like that, and commands that fit. */
export function useFinds(text: string): Finds {
  const { id: database } = useVault();
  const commands = listCommands(useStore(commandStore));
  const { named, namedPlaces, places, others } = rankCommands(text, commands);
  // Governs the vault's hits and one's own writings. Commands are ranked without it.
  const isFindable = hasFindableWord(text);
  // The key holds the trimmed text, so a space typed at the end starts no new query.
  const {
    data,
    isFetching: isSearching,
    isPending,
    error,
    isPlaceholderData,
  } = useFoundPages(
    { text },
    {
      queryKey: [QueryFamily.CONTENT, database, VIEW, text.trim()],
      view: VIEW,
      firstLimit: ASKED_HITS,
      isEnabled: isFindable,
    },
  );
  // Runs when the component goes. The effect below has no dependencies, and a plain closure would
  // still see the first render's isSearching and database.
  const leave = useEffectEvent(() => isSearching && stopSearch(database, VIEW));
  useEffect(() => () => void leave(), []);
  // Drops what the query may still hold from before, once the text has no findable word.
  const pages = isFindable && data ? data.pages : [];
  // Each page is sorted before rows are made of it, as listEntries keeps only the hits marked as
  // first.
  const hits = listEntries(pages.map((page) => ({ hits: sortByCloseness(page.hits, text) })));
  const toFind = (hit: Hit): Entry => ({
    id: `hit ${hit._id}`,
    title: <HitLines hit={hit} />,
    isFind: true,
    // Remembering is not awaited, so the way to the hit doesn't wait for it. The hit's own
    // spelling goes before what was typed.
    run: () => {
      void rememberSearch(database, text, {}, hit._id);
      window.location.assign(placeOfBlock(hit, hit.spelling ?? text));
    },
  });
  // A query that is not enabled can stay pending, so without isFindable such a text would never
  // count as settled.
  const isEarlier = isFindable && (isPending || isPlaceholderData);
  const own = useOwnWriting(text);
  const writings = isFindable ? (own.data ?? []) : [];
  const isOwnEarlier = isFindable && (own.isPending || own.isPlaceholderData);
  const toWritingEntry = (writing: OwnWriting): Entry => ({
    id: `writing ${writing.id}`,
    title: <OwnWritingLines writing={writing} />,
    isFind: true,
    run: () => {
      void rememberSearch(database, text);
      window.location.assign(writing.href);
    },
  });
  const inVault = { title: "In your vault", entries: hits.slice(0, SHOWN_HITS).map(toFind) };
  const writtenHere = {
    title: "Written here",
    entries: writings.slice(0, SHOWN_WRITINGS).map(toWritingEntry),
  };
  // What holds all words fits better than what holds some.
  const isVaultFirst = hits.length > 0 && !pages[0]!.isAnyWord;
  // With no named command two groups are called "Commands", of which the first is empty, so a
  // title alone doesn't identify a group.
  const groups = [
    { title: "Named like this", entries: namedPlaces.map(toEntry) },
    { title: "Commands", entries: named.map(toEntry) },
    ...(isVaultFirst ? [inVault, writtenHere] : [writtenHere, inVault]),
    { title: "Sources, projects and collections", entries: places.map(toEntry) },
    { title: named.length > 0 ? "More commands" : "Commands", entries: others.map(toGuess) },
  ];
  // One's own writings are waited for only if they stand above the vault's hits. With three hits
  // that hold all words they come below, and their late answer can't change what is first.
  const isOpen = isEarlier || (!isVaultFirst && isOwnEarlier);
  // While an answer is awaited the groups stay, even if empty. A failed search is settled too, so
  // similar commands can appear beside its error.
  const fitsNothing = !isOpen && groups.every(({ entries }) => entries.length === 0);
  const similar = fitsNothing ? findSimilarCommands(text, commands) : [];
  // A named command or place stands above whatever the vault returns, so the first entry is then
  // certain at once.
  return {
    groups: fitsNothing ? [{ title: "Commands", entries: similar.map(toGuess) }] : groups,
    isSearching,
    isUncertain: isOpen && named.length + namedPlaces.length === 0,
    isNothingFound: isFindable && !isOpen && !error && hits.length + writings.length === 0,
    error,
  };
}

/**
 * For commands whose title doesn't begin with the text, and for similar ones.
 */
const toGuess = (command: Command): Entry => ({ ...toEntry(command), isGuess: true });

/** Each conversation, note or file once, with the best that was found in it. */
const listEntries = (pages: readonly { readonly hits: readonly Hit[] }[]): Hit[] =>
  toResultRows(pages, new Set()).flatMap((row) => (row.kind === "hit" && row.isFirst ? row.hit : []));

/**
 * The sort is stable: hits of equal closeness keep the order in which they came.
 */
const sortByCloseness = (hits: readonly Hit[], typed: string): Hit[] =>
  hits.toSorted((one, other) => closenessOf(other, typed) - closenessOf(one, typed));

/** All that was typed comes before single words, and these before words that only contain them, as "bread" does "read". */
function closenessOf({ excerpt, spelling }: Hit, typed: string): number {
  // For "read slowly", an excerpt with both words side by side gives 2. One with only the match
  // "read" after "I " gives 1, and after a "b" it gives 0. A match at the very start counts as a
  // word, since nothing stands before it.
  const sought = (spelling ?? typed).trim().toLowerCase();
  if (textOf(excerpt).toLowerCase().includes(sought)) return 2;
  const isWord = excerpt.some(
    ({ isMatch }, index) => isMatch && !/[\p{L}\p{N}]$/u.test(excerpt[index - 1]?.text ?? ""),
  );
  return isWord ? 1 : 0;
}
