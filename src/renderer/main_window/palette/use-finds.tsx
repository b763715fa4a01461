import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { useEffect, useEffectEvent } from "react";
import { useStore } from "../bridge/store.ts";
import { formatDay } from "../formats/times.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { placeOfBlock } from "../reading/place-of-block.ts";
import { rememberSearch } from "../search/earlier-searches.ts";
import { type Hit, textOf, withoutRepetitions } from "../search/hits.ts";
import { MarkedText } from "../search/marked-text.tsx";
import { hasFindableWord } from "../search/search-text.ts";
import { searchVault, stopSearch } from "../search/search-vault.ts";
import { DatastoreIcon } from "../sources/datastore-icon.tsx";
import { commandStore, listCommands } from "./commands.ts";
import type { Entry, EntryGroup } from "./entry.ts";
import { scoreMatch } from "./score-match.ts";
import { toEntry } from "./use-suggestions.tsx";

const VIEW = "palette";
const SHOWN_COMMANDS = 5;
const SHOWN_HITS = 7;
/** Some repeat others. */
const ASKED_HITS = 24;

interface Finds {
  readonly groups: EntryGroup[];
  readonly isSearching: boolean;
  /** What is found for this text isn’t there yet. */
  readonly isEarlier: boolean;
  /** The vault was searched in vain. */
  readonly isNothingFound: boolean;
  /** Why the vault could not be searched. */
  readonly error: Error | null;
}

/** The commands that fit what was typed, and what the vault holds about it. */
export function useFinds(text: string): Finds {
  const { id: database } = useVault();
  const commands = listCommands(useStore(commandStore))
    .map((command) => ({ command, score: scoreMatch(text, command) }))
    .filter(({ command, score }) => score > 0 && !command.isShortcutOnly)
    .toSorted((one, other) => other.score - one.score)
    .slice(0, SHOWN_COMMANDS);
  const isFindable = hasFindableWord(text);
  const {
    data,
    isFetching: isSearching,
    isPending,
    error,
    isPlaceholderData,
  } = useQuery({
    queryKey: [QueryFamily.CONTENT, database, "palette", text.trim()],
    queryFn: ({ signal }) =>
      searchVault(database, { text }, { view: VIEW, limit: ASKED_HITS, offset: 0, signal }),
    placeholderData: keepPreviousData,
    enabled: isFindable,
  });
  const leave = useEffectEvent(() => isSearching && stopSearch(database, VIEW));
  useEffect(() => () => void leave(), []);
  const found = isFindable && data ? withoutRepetitions(data.hits) : [];
  const hits = found.toSorted((one, other) => closenessOf(other, text) - closenessOf(one, text));
  const toFind = (hit: Hit): Entry => ({
    id: `hit ${hit._id}`,
    icon: <DatastoreIcon datastore={{ datasourceName: hit.datasourceName, metadata: null }} />,
    title: <MarkedText pieces={hit.isTitle ? hit.document.title : hit.excerpt} />,
    detail: <Whereabouts hit={hit} />,
    isFind: true,
    run: () => {
      void rememberSearch(database, text, {}, hit._id);
      window.location.assign(placeOfBlock(hit, text));
    },
  });
  return {
    groups: [
      { title: "Commands", entries: commands.map(({ command }) => toEntry(command)) },
      { title: "In your vault", entries: hits.slice(0, SHOWN_HITS).map(toFind) },
    ],
    isSearching,
    isEarlier: isFindable && (isPending || isPlaceholderData),
    isNothingFound: isFindable && !isPlaceholderData && data?.hits.length === 0,
    error,
  };
}

/** All that was typed comes before single words, and these before words that only contain them, as "bread" does "read". */
function closenessOf({ excerpt }: Hit, typed: string): number {
  if (textOf(excerpt).toLowerCase().includes(typed.trim().toLowerCase())) return 2;
  const isWord = excerpt.some(
    ({ isMatch }, index) => isMatch && !/[\p{L}\p{N}]$/u.test(excerpt[index - 1]?.text ?? ""),
  );
  return isWord ? 1 : 0;
}

function Whereabouts({ hit: { isTitle, document, sourceName, time } }: { hit: Hit }) {
  return (
    <>
      {!isTitle && `${textOf(document.title)} · `}
      {sourceName}
      {time !== undefined && ` · ${formatDay(time)}`}
    </>
  );
}
