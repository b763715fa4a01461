/*
 * Draws the sidebar's section of collections, with a single link for all packages below them, and
 * offers the same collections as commands in the palette. The section is left out while there are
 * neither collections nor packages, but its commands are registered even then. One context menu
 * serves all the rows: a right click first stores which row was hit, and the menu is built from
 * that. The route decides which row is marked as the current page.
 */
import { Album, Package } from "lucide-react";
import { type MouseEvent, useRef, useState } from "react";
import type { ListedCollection } from "../../../../shared/collections/collection-record.ts";
import { menuOf } from "../deeds/menu-of.ts";
import { countOf, formatShortCount } from "../formats/numbers.ts";
import { SidebarSection } from "../frame/sidebar-section.tsx";
import { isAtWork, usePackages } from "../packages/packages.ts";
import { useCommands } from "../palette/commands.ts";
import { cx } from "../primitives/cx.ts";
import { RightClickMenu } from "../primitives/menu.tsx";
import { Spinner } from "../primitives/spinner.tsx";
import { useFocusKept } from "../primitives/use-focus-kept.ts";
import { returnTo } from "../routing/places.ts";
import { hrefTo, useRoute } from "../routing/route.ts";
import { useRovingFocus } from "../sources/roving-focus.ts";
import { askAboutCollection } from "./collection-question.ts";
import { useActiveCollections } from "./use-collections.ts";

/** The collections of the vault, in the sidebar, from the first one on. */
export function CollectionSection() {
  // The empty default also covers loading and failure, so the section just stays away until there
  // is something to list.
  const { data: collections = [] } = useActiveCollections();
  const { data: packages = [] } = usePackages();
  // Registered before the check below, so "New collection" can be reached even when the section
  // isn't shown. Each collection's command has its id in it, which keeps two of the same name
  // apart.
  useCommands([
    {
      id: "collection-new",
      title: "New collection",
      group: "Actions",
      icon: Album,
      run: () => askAboutCollection({ kind: "create" }),
    },
    ...collections.map(({ _id, name }) => ({
      id: `collection-${_id}`,
      title: name,
      group: "Collections",
      icon: Album,
      isPlace: true as const,
      run: () => returnTo(`/collections/${_id}`),
    })),
  ]);
  // All packages share one link and so count as one row at most: 4 collections and 3 packages make
  // 5 rows, 4 collections alone make 4.
  return (
    collections.length + packages.length > 0 && (
      <SidebarSection
        title="Collections"
        path="/collections"
        rowCount={collections.length + Math.min(packages.length, 1)}
        addLabel="New collection"
        onAdd={() => askAboutCollection({ kind: "create" })}
      >
        <Collections collections={collections} />
        {packages.length > 0 && <PackagesLink isBusy={packages.some(isAtWork)} />}
      </SidebarSection>
    )
  );
}

const ROW =
  "flex h-7 items-center gap-2.5 rounded-md px-2 text-text-secondary transition-colors hover:bg-sidebar-accent hover:text-text-primary focus-visible:-outline-offset-2 collapsed:h-8 collapsed:justify-center";
/**
 * The exclamation mark makes the colour important, so it wins over the text colours in ROW, which
 * stay on the same element.
 */
const HERE = "bg-sidebar-accent font-medium text-sidebar-active!";

function PackagesLink({ isBusy }: { readonly isBusy: boolean }) {
  // Only the first part of the route is compared, so the link stays marked on pages below
  // /packages too.
  const isHere = useRoute().parts[0] === "packages";
  return (
    <a
      href={hrefTo("/packages")}
      aria-current={isHere ? "page" : undefined}
      title="Text that was packed for an AI program"
      className={cx(ROW, isHere && HERE)}
    >
      <Package aria-hidden className="size-4 shrink-0" />
      <span className="min-w-0 flex-1 truncate collapsed:sr-only">Packages for AI programs</span>
      {isBusy && <Spinner className="size-3.5 text-text-tertiary collapsed:hidden" />}
    </a>
  );
}

function Collections({ collections }: { collections: readonly ListedCollection[] }) {
  const { parts } = useRoute();
  // At /collections itself there is no second part, and Number(undefined) is NaN, which equals no
  // id: no row is marked then.
  const hereId = parts[0] === "collections" ? Number(parts[1]) : undefined;
  const list = useRef<HTMLUListElement>(null);
  // Gets the number of rows, which changes when a collection comes or goes.
  useFocusKept(list, collections.length);
  // A string, because that is what a data attribute yields; the ids are turned into strings for
  // the comparison below.
  const [clickedId, setClickedId] = useState<string>();
  // Looked up anew at each render, so the menu works with the collection's current name and count.
  // If it has been deleted, nothing is found and the menu has no groups.
  const clicked = collections.find(({ _id }) => String(_id) === clickedId);
  const { itemProps, onKeyDown } = useRovingFocus(
    collections.map(({ _id }) => _id),
    hereId,
  );
  // The list listens for all its rows. The event may start at an icon or a count, so closest
  // climbs to the row that carries the id. Where there is no such row the default is prevented,
  // and the id from the last click isn't replaced.
  const chooseClicked = (event: MouseEvent) => {
    const id = (event.target as Element).closest<HTMLElement>("[data-collection]")?.dataset.collection;
    if (id) setClickedId(id);
    else event.preventDefault();
  };
  // The visible count is shortened and hidden from screen readers, which get the full wording
  // beside it instead. Rows are keyed by guid, while links and focus go by the numeric id.
  return (
    <RightClickMenu groups={clicked ? menuOf("collection", clicked) : []}>
      <ul ref={list} onContextMenu={chooseClicked} onKeyDown={onKeyDown}>
        {collections.map(({ _id, guid, name, itemCount }) => (
          <li key={guid} data-collection={_id}>
            <a
              {...itemProps(_id)}
              href={hrefTo(`/collections/${_id}`)}
              aria-current={_id === hereId ? "page" : undefined}
              title={`${name}\n${countOf(itemCount, "entry", "entries")}`}
              className={cx(ROW, _id === hereId && HERE)}
            >
              <Album aria-hidden className="size-4 shrink-0" />
              <span className="min-w-0 flex-1 truncate collapsed:sr-only">{name}</span>
              <span className="text-xs font-normal text-text-tertiary tabular-nums collapsed:hidden">
                <span aria-hidden>{formatShortCount(itemCount)}</span>
                <span className="sr-only">{countOf(itemCount, "entry", "entries")}</span>
              </span>
            </a>
          </li>
        ))}
      </ul>
    </RightClickMenu>
  );
}
