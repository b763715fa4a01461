import type { CitedEntry } from "../../../../../shared/agent/list-cited-entries.ts";
import { EntryTitle } from "../../content/links/entry-mention.tsx";
import { openResource } from "../../routing/open-resource.ts";

/** What an answer rests on, by name. */
export function Sources({ entries }: { readonly entries: ReadonlyMap<string, CitedEntry> }) {
  const known = [...entries.values()].flatMap(({ number, title, blockId }) =>
    blockId === undefined ? [] : { number, title, blockId },
  );
  if (known.length === 0) return null;
  // Several places of one document have its name.
  const byName = Map.groupBy(known, ({ title, blockId }) => title ?? blockId);
  return (
    <ul aria-label="Sources" className="flex flex-wrap gap-1.5">
      {[...byName].map(([name, places]) => {
        const { title, blockId } = places[0]!;
        return (
          <li key={name} className="max-w-full">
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
