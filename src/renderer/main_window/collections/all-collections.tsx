import { Album } from "lucide-react";
import type { ListedCollection } from "../../../../shared/collections/collection-record.ts";
import { menuOf } from "../deeds/menu-of.ts";
import { ThingList } from "../deeds/thing-list.tsx";
import { countOf } from "../formats/numbers.ts";
import { formatAgo } from "../formats/times.ts";
import { hrefTo } from "../routing/route.ts";

export const AllCollections = ({ collections }: { collections: readonly ListedCollection[] }) => (
  <ThingList
    things={collections}
    menuOf={(collection) => menuOf("collection", collection)}
    menuOfSeveral={(several) => menuOf("collections", several)}
  >
    {(collection) => (
      <>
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
      </>
    )}
  </ThingList>
);

/** "12 entries from 3 sources · changed yesterday". */
function describeContents({ itemCount, distinctSourceCount, mtime }: ListedCollection): string {
  const sources = distinctSourceCount > 1 ? ` from ${countOf(distinctSourceCount, "source")}` : "";
  const contents = itemCount > 0 ? countOf(itemCount, "entry", "entries") + sources : "Empty";
  return `${contents} · changed ${formatAgo(mtime)}`;
}
