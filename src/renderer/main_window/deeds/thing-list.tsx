/*
 * Shows a list of things, each row with its own menu, and lets several rows be selected and dealt
 * with together. The menus are worked out anew at each render. They decide what can be selected,
 * what a right click offers and whether a row has a menu button. Rows carry their place in the
 * list as a data attribute, which leads a click back to its thing, while the selection and the
 * thing clicked last are kept by id.
 */
import { Ellipsis } from "lucide-react";
import { type ReactNode, useState } from "react";
import { cx } from "../primitives/cx.ts";
import { IconButton } from "../primitives/icon-button.tsx";
import { Menu, type MenuGroups, RightClickMenu } from "../primitives/menu.tsx";
import type { RowId } from "../primitives/selection.ts";
import { SelectionBar } from "../primitives/selection-bar.tsx";
import { selectableRows, selectLinks, useSelection } from "../primitives/use-selection.ts";

interface ThingListProps<Thing> {
  readonly things: readonly Thing[];
  /** Things without a menu can't be selected either. */
  readonly menuOf: (thing: Thing) => MenuGroups;
  readonly menuOfSeveral: (things: readonly Thing[]) => MenuGroups;
  /** What a row holds. A link leads to the page of the thing, and covers the row. */
  readonly children: (thing: Thing) => ReactNode;
}

/** All things of a kind, with their menus. Several can be selected. */
export function ThingList<Thing extends { readonly _id: RowId; readonly name: string }>({
  things,
  menuOf,
  menuOfSeveral,
  children,
}: ThingListProps<Thing>) {
  // Same order as the things, so a place in one is a place in the other.
  const menus = things.map(menuOf);
  // Groups can be there and yet be empty, so it takes a group with at least one item to count as a
  // menu.
  const hasMenu = (place: number) => menus[place]!.some((group) => group.length > 0);
  // Things without a menu become undefined instead of being filtered out. That way each place here
  // still matches the data-place of its row.
  const selection = useSelection(
    selectableRows(things.map((thing, place) => (hasMenu(place) ? thing : undefined))),
  );
  // A click can land on anything inside a row, so the search goes up to the nearest element with a
  // place. Outside of all rows the result is -1, where no thing is found.
  const placeOf = (element: Element) =>
    Number(element.closest<HTMLElement>("[data-place]")?.dataset.place ?? -1);
  // An id still finds its thing when the list changes its order. If the thing is gone, or nothing
  // was clicked yet, the menu falls back to no groups.
  const [clickedId, setClickedId] = useState<RowId>();
  const menuOfSelected = menuOfSeveral(things.filter(({ _id }) => selection.has(_id)));
  const menuOfClicked = menus[things.findIndex(({ _id }) => _id === clickedId)] ?? [];
  return (
    <div>
      <RightClickMenu groups={selection.covers(clickedId) ? menuOfSelected : menuOfClicked}>
        <ul
          {...selectLinks(selection, placeOf)}
          onContextMenu={(event) => {
            const place = placeOf(event.target as Element);
            const thing = things[place];
            // Between rows, or on a row without a menu, the event is cancelled, and both the
            // clicked id and the selection stay as they were.
            if (!thing || !hasMenu(place)) return event.preventDefault();
            setClickedId(thing._id);
            // A right click on a selected row keeps the selection, so that the menu can act on all
            // of it. On any other row the selection is dropped, and the menu is about that row
            // alone.
            if (!selection.has(thing._id)) selection.clear();
          }}
          className="-mx-3 flex flex-col gap-0.5 text-left"
        >
          {things.map((thing, place) => {
            const isSelected = selection.has(thing._id);
            return (
              <li
                key={thing._id}
                data-place={place}
                className={cx(
                  "relative flex items-start gap-3 rounded-lg px-3 py-2.5 transition-colors",
                  isSelected ? "bg-sidebar-accent" : "hover:bg-surface-1 dark:hover:bg-surface-2",
                )}
              >
                {children(thing)}
                {hasMenu(place) && (
                  <Menu groups={menus[place]!}>
                    <IconButton icon={Ellipsis} label={`More for ${thing.name}`} className="relative -my-1" />
                  </Menu>
                )}
                {isSelected && <span className="sr-only">Selected</span>}
              </li>
            );
          })}
        </ul>
      </RightClickMenu>
      <div className={cx("sticky bottom-0", selection.count > 0 && "h-14")}>
        <SelectionBar count={selection.count} groups={menuOfSelected} onClear={selection.clear} />
      </div>
    </div>
  );
}
