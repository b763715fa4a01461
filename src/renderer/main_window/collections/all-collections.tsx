/*
 * Splits the listed collections by status into the active ones and, under a heading with their
 * number, the archived ones, and draws both groups through the same list. A row links to its
 * collection and ends in a line that is put together from the counts and the time of the last
 * change. The menus for one row or for several come from menuOf. Within each group the order is
 * the one in which the collections were passed in.
 */
import { Album } from "lucide-react";
import type { ListedCollection } from "../../../../shared/collections/collection-record.ts";
import { menuOf } from "../deeds/menu-of.ts";
import { ThingList } from "../deeds/thing-list.tsx";
import { countOf } from "../formats/numbers.ts";
import { formatAgo } from "../formats/times.ts";
import { Section } from "../primitives/section.tsx";
import { hrefTo } from "../routing/route.ts";

/** Those in use, and below them those that were put away. */
export function AllCollections({ collections }: { readonly collections: readonly ListedCollection[] }) {
  // Callers handle the empty array themselves, as CollectionsScreen does: without any collections
  // the sentence about all being archived would still appear, and would be untrue.
  const active = collections.filter(({ status }) => status === "active");
  // A collection whose status is neither of the two would show up in neither list.
  const archived = collections.filter(({ status }) => status === "archived");
  return (
    <div className="flex flex-col gap-10">
      {active.length > 0 && <CollectionList collections={active} />}
      {active.length === 0 && <p className="text-text-secondary">All your collections are archived.</p>}
      {archived.length > 0 && (
        <Section title="Archived" note={archived.length}>
          <CollectionList collections={archived} />
        </Section>
      )}
    </div>
  );
}

/**
 * The after: classes stretch the link over its nearest positioned ancestor, so more than the text
 * of the name can be clicked.
 */
const CollectionList = ({ collections }: { readonly collections: readonly ListedCollection[] }) => (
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
  // A single source is not worth a mention: 12 entries from 3 sources name both counts, 12 entries
  // from 1 source name the entries only.
  const sources = distinctSourceCount > 1 ? ` from ${countOf(distinctSourceCount, "source")}` : "";
  // The plus binds before the choice does, so the sources are only ever added to a count and never
  // to "Empty".
  const contents = itemCount > 0 ? countOf(itemCount, "entry", "entries") + sources : "Empty";
  return `${contents} · changed ${formatAgo(mtime)}`;
}
