/*
 * Shows all sources in a table that can be filtered, ordered and selected from. Text, kind and
 * order live in the parameters of the route: a control calls arrange, the route changes, and the
 * list is arranged anew from it. The selection decides whether the toolbar holds the filters or
 * the deeds for the selected sources, and the table gets the same deeds.
 */
import { Database, SearchX, Trash2, X } from "lucide-react";
import { useStore } from "../bridge/store.ts";
import { menuOf } from "../deeds/menu-of.ts";
import { compareNames } from "../formats/compare-names.ts";
import { countOf } from "../formats/numbers.ts";
import { ImportButton } from "../imports/import-button.tsx";
import { useCommands } from "../palette/commands.ts";
import { Button } from "../primitives/button.tsx";
import { EmptyState } from "../primitives/empty-state.tsx";
import { IconButton } from "../primitives/icon-button.tsx";
import { Progress } from "../primitives/progress.tsx";
import { Screen } from "../primitives/screen.tsx";
import { SearchField } from "../primitives/search-field.tsx";
import { Select } from "../primitives/select.tsx";
import { SkeletonLines } from "../primitives/skeleton.tsx";
import { selectableRows, useSelection } from "../primitives/use-selection.ts";
import { Problem } from "../problems/problem.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { goTo, useRoute } from "../routing/route.ts";
import { useClosedToAssistant } from "./ai-access.ts";
import { arrangeSources, readArrangement, type SourceOrder } from "./arrange-sources.ts";
import { kindOf } from "./datasource-kinds.ts";
import { deletionStore } from "./deletions.ts";
import { KindsAccess } from "./kinds-access.tsx";
import { selectedSources } from "./selected-sources.ts";
import { askToDelete } from "./source-question.ts";
import { SourcesTable } from "./sources-table.tsx";

/**
 * Used by the select alone. In the route, no filter is an empty kind, and the select translates
 * between the two.
 */
const ALL_KINDS = "all";

export function AllSources() {
  // A failed read is shown only when there is no list at all, so sources read earlier stay on the
  // screen. An empty list counts as read: it brings the invitation to import, and the header then
  // has no actions.
  const { data: datastores, isPending, isError, error, refetch } = useDatastores();
  return (
    <Screen
      title="Sources"
      width="full"
      actions={
        datastores &&
        datastores.length > 0 && (
          <>
            <KindsAccess datastores={datastores} />
            <ImportButton />
          </>
        )
      }
    >
      {isPending && (
        <div className="max-w-2xl px-5 py-6">
          <SkeletonLines />
        </div>
      )}
      {isError && !datastores && (
        <div className="max-w-2xl px-5 py-6">
          <Problem what="The sources could not be read." error={error} onRetry={refetch} />
        </div>
      )}
      {datastores?.length === 0 && <NoSources />}
      {datastores && datastores.length > 0 && <Sources />}
    </Screen>
  );
}

const NoSources = () => (
  <EmptyState icon={Database} title="No sources yet" actions={<ImportButton />}>
    Each export that you import becomes a source: your chats, notes or mail, in one place.
  </EmptyState>
);

function Sources() {
  // AllSources mounts this only when there are sources; the empty default just spares the code
  // below a check.
  const { data: datastores = [] } = useDatastores();
  const { params } = useRoute();
  const arrangement = readArrangement(params);
  const shown = arrangeSources(datastores, arrangement);
  // The selection knows its rows by _id, which here is the guid and not the numeric _id of the
  // source.
  const rows = shown.map((datastore) => ({ _id: datastore.guid, datastore }));
  const selection = useSelection(selectableRows(rows), selectedSources);
  // Taken from what is shown, so a source that the filter hides is not acted on, even if its guid
  // were still selected.
  const selected = shown.filter(({ guid }) => selection.has(guid));
  // The menus tell whether the assistant may read a source.
  useClosedToAssistant();
  // The menu comes in groups, which are joined here because the toolbar is a single row of
  // buttons.
  const deeds = menuOf("sources", selected).flat();
  // Changes are laid over the present parameters, so choosing a kind keeps the text and the order.
  // The history entry is replaced, or going back would step through every letter typed into the
  // filter.
  const arrange = (changed: Readonly<Record<string, string>>) =>
    goTo("/sources", { ...params, ...changed }, { replace: true });
  // Choosing the present order again turns it around: "size" becomes "-size", and the next time
  // "size" again. Another order starts unreversed.
  const orderBy = (order: SourceOrder) =>
    arrange({ sort: arrangement.order === order && !arrangement.isReversed ? `-${order}` : order });

  useCommands([
    { id: "select-sources", title: "Select all sources", group: "Sources", run: () => selection.selectAll() },
    ...(selected.length > 0
      ? [
          {
            id: "delete-sources",
            title: "Delete the selected sources",
            group: "Sources",
            icon: Trash2,
            // Takes the sources selected at this render, and only opens the question; nothing is
            // deleted before it is confirmed.
            run: () => askToDelete(selected),
          },
        ]
      : []),
  ]);

  // Made from all sources, not from those shown, or choosing one kind would remove the others from
  // the list. Three "evernote" sources and one "mbox" give two options; with a single kind the
  // select is left out.
  const kinds = [...new Set(datastores.map(({ datasourceName }) => datasourceName))]
    .map((value) => ({ value, label: kindOf(value).name }))
    .toSorted((one, other) => compareNames(one.label, other.label));
  // There are sources here, so an empty table can only come from the filter. The button therefore
  // clears text and kind, but keeps the order. The progress of a deletion stands outside the
  // switch between filters and deeds, so it stays visible when the selection goes.
  return (
    <div className="flex h-full flex-col">
      <div className="flex min-h-12 flex-wrap items-center gap-2 px-5 py-2">
        {selected.length > 0 ? (
          <>
            <IconButton icon={X} label="Clear the selection" onClick={selection.clear} className="-ml-1.5" />
            <span aria-live="polite" className="mr-2 font-medium">
              {countOf(selected.length, "source")} selected
            </span>
            {deeds.map(({ label, icon, onSelect }) => (
              <Button key={label} size="small" icon={icon!} onClick={onSelect}>
                {label}
              </Button>
            ))}
          </>
        ) : (
          <>
            <SearchField
              label="Filter sources"
              placeholder="Filter"
              value={arrangement.text}
              onChange={(q) => arrange({ q })}
              className="w-64 max-w-full"
            />
            {kinds.length > 1 && (
              <Select
                label="Kind"
                value={arrangement.kind || ALL_KINDS}
                options={[{ value: ALL_KINDS, label: "All kinds" }, ...kinds]}
                onChange={(kind) => arrange({ kind: kind === ALL_KINDS ? "" : kind })}
              />
            )}
          </>
        )}
        <BulkDeletion />
      </div>
      {shown.length > 0 ? (
        <SourcesTable
          datastores={shown}
          arrangement={arrangement}
          onOrder={orderBy}
          selection={selection}
          deeds={deeds}
        />
      ) : (
        <EmptyState
          icon={SearchX}
          title="No source matches"
          actions={<Button onClick={() => arrange({ q: "", kind: "" })}>Show all sources</Button>}
        />
      )}
    </div>
  );
}

/** How far the deletion of several sources is. */
function BulkDeletion() {
  const { bulk } = useStore(deletionStore);
  // Without a bulk deletion under way there is nothing to report.
  if (!bulk) return null;
  const { completedCount, totalCount, currentName } = bulk;
  // The source being deleted now is not yet in completedCount, hence the added one. With 2 of 5
  // completed, the text says 3 of 5 and the bar stands at 40.
  return (
    <div role="status" className="ml-auto flex min-w-0 items-center gap-3 text-text-secondary">
      <span className="max-w-60 truncate">
        Deleting “{currentName}”, {completedCount + 1} of {totalCount}
      </span>
      <Progress
        label="Deleting sources"
        value={(completedCount / totalCount) * 100}
        className="w-28 shrink-0"
      />
    </div>
  );
}
