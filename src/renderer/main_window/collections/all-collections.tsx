import { Album, Ellipsis } from "lucide-react";
import { useState } from "react";
import type { ListedCollection } from "../../../../shared/collections/collection-record.ts";
import { menuOf } from "../deeds/menu-of.ts";
import { countOf } from "../formats/numbers.ts";
import { formatAgo } from "../formats/times.ts";
import { cx } from "../primitives/cx.ts";
import { IconButton } from "../primitives/icon-button.tsx";
import { Menu, RightClickMenu } from "../primitives/menu.tsx";
import { SelectionBar } from "../primitives/selection-bar.tsx";
import { selectableRows, selectLinks, useSelection } from "../primitives/use-selection.ts";
import { hrefTo } from "../routing/route.ts";

export function AllCollections({ collections }: { collections: readonly ListedCollection[] }) {
  const selection = useSelection(selectableRows(collections));
  const placeOf = (element: Element) =>
    Number(element.closest<HTMLElement>("[data-place]")?.dataset.place ?? -1);
  const [clicked, setClicked] = useState<ListedCollection>();
  const menuOfSelected = menuOf(
    "collections",
    collections.filter(({ _id }) => selection.has(_id)),
  );
  const menu = clicked ? menuOf("collection", clicked) : [];
  const list = (
    <ul
      {...selectLinks(selection, placeOf)}
      onContextMenu={({ target }) => {
        const collection = collections[placeOf(target as Element)];
        setClicked(collection);
        if (!selection.has(collection?._id)) selection.clear();
      }}
      className="-mx-3 flex flex-col gap-0.5 text-left"
    >
      {collections.map((collection, place) => (
        <li
          key={collection.guid}
          data-place={place}
          className={cx(
            "relative flex items-start gap-3 rounded-lg px-3 py-2.5",
            selection.has(collection._id) ? "bg-sidebar-accent" : "hover:bg-surface-1",
          )}
        >
          <Album aria-hidden className="mt-0.5 size-4 shrink-0 text-text-tertiary" />
          <div className="min-w-0 flex-1">
            <a
              href={hrefTo(`/collections/${collection._id}`)}
              className="block truncate rounded font-medium after:absolute after:inset-0"
            >
              {collection.name}
              {selection.has(collection._id) && <span className="sr-only">, selected</span>}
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
  return (
    <>
      <RightClickMenu groups={selection.covers(clicked?._id) ? menuOfSelected : menu}>{list}</RightClickMenu>
      <div className={cx("sticky bottom-0", selection.count > 0 && "h-14")}>
        <SelectionBar count={selection.count} groups={menuOfSelected} onClear={selection.clear} />
      </div>
    </>
  );
}

/** "12 entries from 3 sources · changed yesterday". */
function describeContents({ itemCount, distinctSourceCount, mtime }: ListedCollection): string {
  const sources = distinctSourceCount > 1 ? ` from ${countOf(distinctSourceCount, "source")}` : "";
  const contents = itemCount > 0 ? countOf(itemCount, "entry", "entries") + sources : "Empty";
  return `${contents} · changed ${formatAgo(mtime)}`;
}
