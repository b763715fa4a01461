import { ArrowLeft, List, MousePointerClick, Table2 } from "lucide-react";
import { type KeyboardEvent, lazy, Suspense, useEffect, useRef } from "react";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { useStore } from "../../bridge/store.ts";
import { useCommands } from "../../palette/commands.ts";
import { cx } from "../../primitives/cx.ts";
import { EmptyState } from "../../primitives/empty-state.tsx";
import { IconButton } from "../../primitives/icon-button.tsx";
import { Screen } from "../../primitives/screen.tsx";
import { Segments } from "../../primitives/segments.tsx";
import { SkeletonLines } from "../../primitives/skeleton.tsx";
import { kindOf } from "../../sources/datasource-kinds.ts";
import { DocumentView } from "../document/document-view.tsx";
import { useBlockPath } from "./block-path.ts";
import {
  type BrowseRoute,
  changeView,
  closeEntry,
  ENTRY_ORDERS,
  type EntryOrder,
  entryOrder,
} from "./browse-route.ts";
import { EntryList } from "./entry-list.tsx";
import { FilterField } from "./filter-field.tsx";
import { ListOptions } from "./list-options.tsx";
import { listWidth, PaneDivider } from "./pane-divider.tsx";

const TableView = lazy(() => import("./table/table-view.tsx"));

interface BrowseViewProps {
  readonly route: BrowseRoute;
  /** None: all sources. */
  readonly datastore: UiDatastore | undefined;
}

const VIEWS = [
  { value: "list", label: "List", icon: List },
  { value: "table", label: "Table", icon: Table2 },
] as const;

const MAILS: readonly string[] = ["mbox", "outlook-pst"];

export function BrowseView({ route, datastore }: BrowseViewProps) {
  const title = route.isAll || !datastore ? "All sources" : datastore.name;
  const setView = (view: string) => changeView(route, { view: view === "table" ? view : undefined }, false);
  useCommands([
    {
      id: "browse-view",
      title: route.isTable ? "Show as a list" : "Show as a table",
      group: "Browse",
      icon: route.isTable ? List : Table2,
      run: () => setView(route.isTable ? "list" : "table"),
    },
  ]);
  return (
    <Screen
      title={title}
      width="full"
      actions={
        <Segments label="View" value={route.isTable ? "table" : "list"} options={VIEWS} onChange={setView} />
      }
    >
      {route.isTable ? (
        <Suspense fallback={<TableSkeleton />}>
          <TableView route={route} />
        </Suspense>
      ) : (
        <Reader route={route} datastore={datastore} />
      )}
    </Screen>
  );
}

const TableSkeleton = () => (
  <div className="p-6">
    <SkeletonLines />
  </div>
);

/** The list, and beside it the open document. Where there is no room for both, they take turns. */
function Reader({ route, datastore }: BrowseViewProps) {
  const { rootId, at } = route;
  const order = useStore(entryOrder);
  const width = useStore(listWidth);
  const filterInput = useRef<HTMLInputElement>(null);
  const path = useBlockPath(at ?? rootId);
  // A block inside a folder belongs to its note or file, not to all that the folder holds.
  const entry = path?.findLast(({ isBoundary, isEntry }) => isBoundary || isEntry) ?? path?.[0];
  const documentId = at === undefined ? rootId : path && (entry?._id ?? rootId);
  const [entryName, entryNames] = datastore ? kindOf(datastore.datasourceName).entry : ["entry", "entries"];
  const lastRootId = useRef(rootId);
  useEffect(() => {
    const isClosed = rootId === undefined && lastRootId.current !== undefined;
    if (isClosed && document.activeElement === document.body) focusList();
    lastRootId.current = rootId;
  }, [rootId]);
  const leaveText = ({ key, target, currentTarget }: KeyboardEvent<Element>) => {
    // Not for what the text has opened above the window.
    const isInText = (target as Element).closest("[data-scrolls]") && currentTarget.contains(target as Node);
    if (key !== "Escape" || !isInText) return;
    focusList();
    const isListHidden = currentTarget.contains(document.activeElement);
    if (isListHidden) closeEntry(route);
  };
  const openPath = path?.slice(0, path.indexOf(entry!) + 1).map(({ _id }) => _id);
  useCommands([
    {
      id: "browse-filter",
      title: "Filter the list",
      group: "Browse",
      shortcut: "Mod+L",
      run: () => filterInput.current?.select(),
    },
    ...Object.entries(ENTRY_ORDERS).map(([name, { label }]) => ({
      ...{ id: `browse-order-${name}`, title: `Order the list: ${label.toLowerCase()}`, group: "Browse" },
      run: () => entryOrder.set(name as EntryOrder),
    })),
  ]);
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
          <ListOptions route={route} />
        </div>
        <div className="min-h-0 flex-1">
          <EntryList
            route={route}
            order={order}
            openPath={openPath}
            hasNotes={route.isAll || MAILS.includes(datastore?.datasourceName ?? "")}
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
          <DocumentView datastoreId={route.datastoreId!} rootId={documentId} at={at} />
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

const focusList = () => document.querySelector<HTMLElement>("[role=tree]")?.focus();

const articleOf = (word: string): string => (/^[aeiou]/.test(word) ? "an" : "a");
