import { List, Table2 } from "lucide-react";
import { lazy, Suspense } from "react";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { useCommands } from "../../palette/commands.ts";
import { Screen } from "../../primitives/screen.tsx";
import { Segments } from "../../primitives/segments.tsx";
import { SkeletonLines } from "../../primitives/skeleton.tsx";
import { type BrowseRoute, changeView } from "./browse-route.ts";
import { Reader } from "./reader.tsx";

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

export function BrowseView({ route, datastore }: BrowseViewProps) {
  const title = route.isAll || !datastore ? "Browse" : datastore.name;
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
