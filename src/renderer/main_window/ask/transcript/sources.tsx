import type { CitedEntry } from "../../../../../shared/agent/list-cited-entries.ts";
import { openResource } from "../../routing/open-resource.ts";

/** What an answer rests on, by name. */
export function Sources({ entries }: { readonly entries: ReadonlyMap<string, CitedEntry> }) {
  const known = [...entries.values()].filter(({ blockId }) => blockId !== undefined);
  if (known.length === 0) return null;
  // Several places of one document have its name.
  const byTitle = Map.groupBy(known, ({ title = "Entry" }) => title);
  return (
    <ul aria-label="Sources" className="flex flex-wrap gap-1.5">
      {[...byTitle].map(([title, places]) => (
        <li key={title} className="max-w-full">
          <button
            type="button"
            title={title}
            onClick={() => void openResource(`kestrune://block/${places[0]?.blockId}`)}
            className="flex h-7 max-w-64 items-center gap-2 rounded-full border border-border-subtle px-2.5 text-xs text-text-secondary transition-colors hover:border-border-default hover:bg-surface-1 hover:text-text-primary"
          >
            <span className="text-text-tertiary tabular-nums">
              {places.map(({ number }) => number).join(", ")}
            </span>
            <span className="truncate">{title}</span>
          </button>
        </li>
      ))}
    </ul>
  );
}
