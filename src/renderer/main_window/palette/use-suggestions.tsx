/*
 * Builds the groups offered before anything is typed: commands for here, documents read lately,
 * recent searches, and commands for everywhere. Stores and queries supply them, and all become
 * entries of one shape, with an id, a title and what runs when they are chosen. The conversion of
 * commands is shared with the search for typed text.
 */
import { FileText, History } from "lucide-react";
import { titleOf } from "../../../../shared/reading/title-of.ts";
import { useStore } from "../bridge/store.ts";
import { useVault } from "../queries/vault-context.ts";
import { placeOfBlock } from "../reading/place-of-block.ts";
import { goTo } from "../routing/route.ts";
import { forgetSearches, listTexts, useEarlierSessions } from "../search/earlier-searches.ts";
import { DatastoreIcon } from "../sources/datastore-icon.tsx";
import { type Command, commandStore, groupCommands } from "./commands.ts";
import type { Entry, EntryGroup } from "./entry.ts";
import { useRecentlyRead } from "./recently-read.ts";

const SHOWN_RECENT = 5;
const SHOWN_OF_GROUP = 8;

/** What one is likely to want before anything is typed. */
export function useSuggestions(): EntryGroup[] {
  const { id: vaultId } = useVault();
  const searches = listTexts(useEarlierSessions());
  // Empty until loaded, so its group may have no entries at first.
  const documents = useRecentlyRead();
  const { here, everywhere } = groupCommands(useStore(commandStore));
  // Commands that exist only as shortcuts go before the cut, so they take none of the eight
  // places.
  const toGroup = ({ title, commands }: { title: string; commands: readonly Command[] }): EntryGroup => ({
    title,
    entries: commands
      .filter(({ isShortcutOnly }) => !isShortcutOnly)
      .slice(0, SHOWN_OF_GROUP)
      .map(toEntry),
  });
  // The order here is the order of the groups, and groups without entries are passed on as well.
  return [
    ...here.map(toGroup),
    {
      title: "Recently read",
      entries: documents
        .slice(0, SHOWN_RECENT)
        .map(
          (block): Entry => ({
            id: `read ${block._id}`,
            icon: <DatastoreIcon datastore={{ datasourceName: block.datasourceName, metadata: null }} />,
            title: titleOf(block),
            run: () => window.location.assign(placeOfBlock(block)),
          }),
        ),
    },
    {
      title: "Recent searches",
      entries: searches
        .slice(0, SHOWN_RECENT)
        .map(
          (text): Entry => ({
            id: `search ${text}`,
            icon: <History aria-hidden className="size-4" />,
            title: <bdi>{text}</bdi>,
            run: () => goTo("/search", { q: text }),
            // Forgets this one text, in this vault.
            onForget: () => void forgetSearches(vaultId, { text }),
          }),
        ),
    },
    ...everywhere.map(toGroup),
  ];
}

/**
 * The icon is renamed with a capital letter because JSX takes a lower-case name for an HTML
 * element. Commands without an icon get FileText.
 */
export function toEntry({ id, group, title, icon: Icon = FileText, shortcut, run }: Command): Entry {
  // The word in front keeps commands apart from "read" and "search" entries, and the group keeps
  // apart equal ids of two groups.
  return {
    id: `command ${group} ${id}`,
    icon: <Icon aria-hidden className="size-4" />,
    title,
    shortcut,
    run,
  };
}
