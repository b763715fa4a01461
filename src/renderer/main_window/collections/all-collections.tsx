import { Album, Ellipsis } from "lucide-react";
import type { ListedCollection } from "../../../../shared/collections/collection-record.ts";
import { menuOf } from "../deeds/menu-of.ts";
import { countOf } from "../formats/numbers.ts";
import { formatAgo } from "../formats/times.ts";
import { IconButton } from "../primitives/icon-button.tsx";
import { Menu } from "../primitives/menu.tsx";
import { hrefTo } from "../routing/route.ts";

export function AllCollections({ collections }: { collections: readonly ListedCollection[] }) {
  return (
    <ul className="-mx-3 flex flex-col gap-0.5 text-left">
      {collections.map((collection) => (
        <li
          key={collection.guid}
          className="relative flex items-start gap-3 rounded-lg px-3 py-2.5 hover:bg-surface-1"
        >
          <Album aria-hidden className="mt-0.5 size-4 shrink-0 text-text-tertiary" />
          <div className="min-w-0 flex-1">
            <a
              href={hrefTo(`/collections/${collection._id}`)}
              className="block truncate rounded font-medium after:absolute after:inset-0"
            >
              {collection.name}
            </a>
            {collection.intent && <p className="line-clamp-2 text-text-secondary">{collection.intent}</p>}
            <p className="mt-0.5 text-xs text-text-tertiary">{describeContents(collection)}</p>
          </div>
          <Menu groups={menuOf("collection", collection)}>
            <IconButton icon={Ellipsis} label={`More for ${collection.name}`} className="relative" />
          </Menu>
        </li>
      ))}
    </ul>
  );
}

/** "12 entries from 3 sources · changed yesterday". */
function describeContents({ itemCount, distinctSourceCount, mtime }: ListedCollection): string {
  const sources = distinctSourceCount > 1 ? ` from ${countOf(distinctSourceCount, "source")}` : "";
  const contents = itemCount > 0 ? countOf(itemCount, "entry", "entries") + sources : "Empty";
  return `${contents} · changed ${formatAgo(mtime)}`;
}
