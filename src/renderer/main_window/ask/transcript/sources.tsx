/*
 * Lists the entries that an answer cites as buttons that open them. Places that cite the same
 * entry are gathered under one button with all their numbers.
 */
import { type CitedEntry, entryOf } from "../../../../../shared/agent/list-cited-entries.ts";
import { EntryTitle } from "../../content/links/entry-mention.tsx";
import { openResource } from "../../routing/open-resource.ts";

/** What an answer rests on, by name. */
export function Sources({ entries }: { readonly entries: ReadonlyMap<string, CitedEntry> }) {
  // A handle without a known entry has nothing to open and is dropped. The others keep their
  // numbers, so that they still match the text: without the second of three, 1 and 3 remain.
  const known = [...entries.values()].flatMap(({ blockId, ...entry }) =>
    blockId === undefined ? [] : { ...entry, blockId },
  );
  if (known.length === 0) return null;
  // Groups stand in the order of their first number. If 1 and 3 share an entry, the buttons read
  // “1, 3” and “2”.
  const byEntry = Map.groupBy(known, entryOf);
  return (
    <ul aria-label="Sources" className="flex flex-wrap gap-1.5">
      {[...byEntry].map(([entry, places]) => {
        // A group exists only because something was put into it, so there is a first place.
        const { title, blockId } = places[0]!;
        return (
          <li key={entry} className="max-w-full">
            <button
              type="button"
              title={title}
              onClick={() => void openResource(`kestrune://block/${blockId}`)}
              className="flex h-7 max-w-64 items-center gap-2 rounded-full border border-border-subtle px-2.5 text-xs text-text-secondary transition-colors hover:border-border-default hover:bg-surface-1 hover:text-text-primary"
            >
              <span className="text-text-tertiary tabular-nums">
                {places.map(({ number }) => number).join(", ")}
              </span>
              <span className="truncate">{title ?? <EntryTitle blockId={blockId} />}</span>
            </button>
          </li>
        );
      })}
    </ul>
  );
}
