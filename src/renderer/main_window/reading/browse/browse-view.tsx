/*
 * Lays out the browse page around one of three views: the list with its reader, a table, or
 * details about the source. The view comes from the route but is corrected where it can't apply,
 * and everything else follows the corrected value: width, switch, palette commands and content.
 * Switching writes to the route, which then renders the page anew.
 */
import { Info, List, Table2 } from "lucide-react";
import { lazy, Suspense } from "react";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { useCommands } from "../../palette/commands.ts";
import { Screen } from "../../primitives/screen.tsx";
import { Segments } from "../../primitives/segments.tsx";
import { SkeletonLines } from "../../primitives/skeleton.tsx";
import { isBeingDeleted } from "../../sources/source-abilities.ts";
import { SourceHeading } from "../../sources/source-heading.tsx";
import { SourceMenu } from "../../sources/source-menu.tsx";
import { type BrowseRoute, type BrowseViewName, changeView } from "./browse-route.ts";
import { timeOfListed } from "./listed-time.ts";
import { Reader } from "./reader.tsx";

/**
 * Both load when first shown, and the Suspense boundary below covers them without hiding the
 * reader, heading or actions.
 */
const TableView = lazy(() => import("./table/table-view.tsx"));
const AboutSource = lazy(() => import("../../sources/about-source.tsx"));

interface BrowseViewProps {
  readonly route: BrowseRoute;
  /** None: all sources. */
  readonly datastore: UiDatastore | undefined;
}

const OF_ENTRIES = [
  { value: "list", label: "List", icon: List },
  { value: "table", label: "Table", icon: Table2 },
] as const;
const OF_SOURCE = [...OF_ENTRIES, { value: "about", label: "About", icon: Info }] as const;

/** The page of a source, or that of all entries. */
export function BrowseView({ route, datastore }: BrowseViewProps) {
  // A document opened from the list of all sources still has its datastore. The reader receives
  // that, while heading, menu and details are left out.
  const source = route.isAll ? undefined : datastore;
  // A source that is being deleted shows only its details. The switch and the commands disappear,
  // but the route keeps the view it had.
  const isGoing = source !== undefined && isBeingDeleted(source);
  const wanted = isGoing ? "about" : route.view;
  // Details need a source, so "about" falls back to the list when all are shown.
  const view = wanted === "about" && !source ? "list" : wanted;
  // The list is the route's default and therefore needs no parameter. Passing false for `replace`
  // makes a switch of view a step that one can go back from.
  const show = (next: BrowseViewName) =>
    changeView(route, { view: next === "list" ? undefined : next }, false);
  const views = source ? OF_SOURCE : OF_ENTRIES;
  // Offers only views that aren't showing, and never the details. In the table that leaves "Show
  // as a list"; in the details, both remain.
  useCommands(
    views
      .filter(({ value }) => value !== view && value !== "about" && !isGoing)
      .map(({ value, label, icon }) => ({
        id: `browse-${value}`,
        title: `Show as a ${label.toLowerCase()}`,
        group: "Browse",
        icon,
        run: () => show(value),
      })),
  );
  // The details are keyed by the source's guid, so moving to another source starts them with fresh
  // state.
  return (
    <Screen
      title={source?.name ?? "Browse"}
      heading={source && <SourceHeading datastore={source} />}
      width={view === "about" ? "wide" : "full"}
      actions={
        <>
          {!isGoing && <Segments label="View" value={view} options={views} onChange={show} />}
          {source && <SourceMenu datastore={source} />}
        </>
      }
    >
      {view === "list" && <Reader route={route} datastore={datastore} />}
      <Suspense fallback={<PartSkeleton />}>
        {view === "table" && (
          <TableView route={route} ownTime={timeOfListed(route, source?.datasourceName)} />
        )}
        {view === "about" && source && <AboutSource key={source.guid} datastore={source} />}
      </Suspense>
    </Screen>
  );
}

const PartSkeleton = () => (
  <div className="p-6">
    <SkeletonLines />
  </div>
);
