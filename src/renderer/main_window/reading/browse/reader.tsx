/*
 * Lays out the browse view from its route: the entry list with its filter and options on one side,
 * the open document on the other. The path of the open block is looked up first, and from it come
 * both the document to draw and the rows that the list marks as open. The order and the list's
 * width are held here and handed down, so the options, the commands and the divider act on the
 * same values as the list. Which pane a narrow container shows depends only on whether the route
 * has a rootId.
 */
import { ArrowLeft, MousePointerClick } from "lucide-react";
import { useRef } from "react";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { documentOf } from "../../../../../shared/reading/document-of.ts";
import { useStore } from "../../bridge/store.ts";
import { useCommands } from "../../palette/commands.ts";
import { cx } from "../../primitives/cx.ts";
import { EmptyState } from "../../primitives/empty-state.tsx";
import { IconButton } from "../../primitives/icon-button.tsx";
import { useListInstead } from "../../routing/places.ts";
import { ANY_ENTRY, type DatasourceKind, kindOf } from "../../sources/datasource-kinds.ts";
import { DocumentView } from "../document/document-view.tsx";
import { useBlockPath } from "./block-path.ts";
import { type BrowseRoute, changeView, closeEntry } from "./browse-route.ts";
import { EntryList } from "./entry-list.tsx";
import { ENTRY_ORDERS, type EntryOrder, useEntryOrder } from "./entry-order.ts";
import { FilterField } from "./filter-field.tsx";
import { ListOptions } from "./list-options.tsx";
import { isOfCalendars, timeOfListed } from "./listed-time.ts";
import type { TimeField } from "./month-marks.ts";
import { listWidth, PaneDivider } from "./pane-divider.tsx";
import { focusList, useListFocus } from "./use-list-focus.ts";

interface ReaderProps {
  readonly route: BrowseRoute;
  /** None: all sources. */
  readonly datastore: UiDatastore | undefined;
}

/** The list, and beside it the open document. Where there is no room for both, they take turns. */
export function Reader({ route, datastore }: ReaderProps) {
  const { rootId, at } = route;
  const { order, setOrder } = useEntryOrder(route);
  const width = useStore(listWidth);
  // Shared by the filter field and the command that selects its text.
  const filterInput = useRef<HTMLInputElement>(null);
  const path = useBlockPath(at ?? rootId);
  // True only for a path that is known and empty. While the path is undefined the comparison gives
  // false.
  useListInstead(path?.length === 0);
  // A block inside a folder belongs to its note or file, not to all that the folder holds.
  const entry = path && documentOf(path);
  // Without a block to go to, the root is drawn at once. With one, this stays undefined until the
  // path is known, so that the root isn't drawn first and then replaced by the entry. If the path
  // names no document, the root stands in for it.
  const documentId = at === undefined ? rootId : path && (entry?._id ?? rootId);
  // None: the list shows entries of all kinds.
  const datasourceName = route.isAll ? undefined : datastore?.datasourceName;
  const ownTime = timeOfListed(route, datasourceName);
  // The singular and plural name of what is listed, used for the empty state and for the label of
  // the back button.
  const [entryName, entryNames] =
    datasourceName === undefined ? ANY_ENTRY : nameListed(datasourceName, ownTime);
  const leaveText = useListFocus(route);
  // The ids from the start of the path up to and including the entry: with a path of a, b, c and
  // the entry b, these are a and b. Without an entry indexOf gives -1, the slice ends at 0 and the
  // result is empty, which is why the assertion does no harm. An unknown path leaves it undefined.
  const openPath = path?.slice(0, path.indexOf(entry!) + 1).map(({ _id }) => _id);
  useCommands([
    {
      id: "browse-filter",
      title: "Filter the list",
      group: "Browse",
      shortcut: "Mod+L",
      // Selects the text that is there, so that typing replaces it. The ref is null while the
      // field isn't mounted.
      run: () => filterInput.current?.select(),
    },
    ...Object.entries(ENTRY_ORDERS).map(([name, { label }]) => ({
      id: `browse-order-${name}`,
      title: `Order the list: ${label.toLowerCase()}`,
      group: "Browse",
      // Object.entries types its keys as plain strings, hence the cast. The names come from
      // ENTRY_ORDERS itself.
      run: () => setOrder(name as EntryOrder),
    })),
  ]);
  // Both sections stay mounted, and the classes hide one of them in a narrow container, so
  // switching between them or resizing doesn't discard the list. The width goes in as a CSS
  // variable because only the wide layout may use it; in the narrow one the list takes the full
  // width.
  return (
    <div className="@container flex h-full">
      <section
        aria-label="List"
        style={{ "--list-width": `${width}px` } as object}
        className={cx(
          "flex h-full w-full shrink-0 flex-col @3xl:w-(--list-width)",
          rootId !== undefined && "@max-3xl:hidden",
        )}
      >
        <div className="flex items-center gap-1 px-3 py-2">
          <FilterField
            label="Filter"
            input={filterInput}
            value={route.filter}
            onChange={(filter) => changeView(route, { filter })}
            onLeave={focusList}
          />
          <ListOptions
            route={route}
            order={order}
            onOrder={setOrder}
            isOfCalendars={isOfCalendars(datasourceName)}
          />
        </div>
        <div className="min-h-0 flex-1">
          <EntryList
            route={route}
            datastore={datastore}
            order={order}
            openPath={openPath}
            ownTime={ownTime}
          />
        </div>
      </section>
      <div className="hidden @3xl:contents">
        <PaneDivider />
      </div>
      <section
        aria-label="Document"
        onKeyDown={leaveText}
        className={cx(
          "relative h-full min-w-0 flex-1 @max-3xl:[--back-button:2rem]",
          rootId === undefined && "@max-3xl:hidden",
        )}
      >
        {rootId !== undefined && (
          <IconButton
            icon={ArrowLeft}
            label={`All ${entryNames}`}
            className="absolute top-1.5 left-3 z-10 @3xl:hidden"
            onClick={() => closeEntry(route)}
          />
        )}
        {documentId !== undefined && (
          <DocumentView datastoreId={route.datastoreId!} rootId={documentId} at={at} takesFocus />
        )}
        {rootId === undefined && (
          <EmptyState icon={MousePointerClick} title={`Choose ${articleOf(entryName)} ${entryName}`}>
            It opens here, beside the list.
          </EmptyState>
        )}
      </section>
    </div>
  );
}

/** What stands at the top of a source's list. */
const nameListed = (datasourceName: string, ownTime: TimeField): DatasourceKind["entry"] =>
  isOfCalendars(datasourceName) && ownTime !== "startDate"
    ? ["calendar", "calendars"]
    : kindOf(datasourceName).entry;

/**
 * Goes by the first letter, in lower case: "entry" gets "an", "calendar" gets "a".
 */
const articleOf = (word: string): string => (/^[aeiou]/.test(word) ? "an" : "a");
