import { useMemo } from "react";
import type { Selection } from "../../primitives/selection.ts";
import { useDatastores } from "../../queries/datastores.ts";
import { ANY_ENTRY, type DatasourceKind, nameTogether } from "../../sources/datasource-kinds.ts";
import { nameAllEntries } from "../../sources/describe-entries.ts";
import { useEntryCounts } from "../../sources/entry-counts.ts";
import { nameEntry } from "../../sources/name-entry.ts";
import { isGroup, type TableRow } from "./block-rows.ts";
import type { BrowseRoute } from "./browse-route.ts";

/**
 * What is selected in a list is called "message", "messages" where it is nothing else. Of everything, only the rows that
 * have come are known, and what the sources hold.
 */
export function useSelectedNames(
  { picked, changes }: Pick<Selection<TableRow>, "picked" | "changes">,
  { isAll, datastoreId }: BrowseRoute,
  known: () => readonly TableRow[],
): DatasourceKind["entry"] {
  const { data: datastores = [] } = useDatastores();
  const counts = useEntryCounts();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the number of changes stands for what is selected
  const names = useMemo(
    () => nameTogether((picked ?? known()).map((row) => (isGroup(row) ? ANY_ENTRY : nameEntry(row)))),
    [changes.value],
  );
  if (picked) return names;
  const listed = datastores.filter(({ _id }) => isAll || _id === datastoreId);
  return nameTogether([names, nameAllEntries(listed, counts)]);
}
