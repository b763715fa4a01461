import { queryOptions, useQuery } from "@tanstack/react-query";
import { useCallback } from "react";
import { DataGridIpcChannel } from "../../../../shared/channels/data-grid.ts";
import type { QueryGroupsRequest } from "../../../../shared/data-grid/data-grid-requests.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { UiFilter } from "../../../../shared/data-grid/ui-records.ts";
import { ICS_CALENDAR } from "../../../../shared/datasources/sources/ics-calendar.ts";
import { ask } from "../bridge/ask.ts";
import { countOf } from "../formats/numbers.ts";
import { datastoresOf, useDatastores } from "../queries/datastores.ts";
import { queryClient } from "../queries/query-client.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { kindOf } from "./datasource-kinds.ts";

interface Groups {
  readonly groups: readonly { readonly value: number; readonly count: number }[];
}

type EntryCounts = ReadonlyMap<number, number>;

/** How many conversations, notes or the like each source holds, by its `_id`. */
export const useEntryCounts = (): EntryCounts | undefined => useQuery(entryCountsOf(useVault().id)).data;

function entryCountsOf(database: string) {
  return queryOptions({
    queryKey: [QueryFamily.CONTENT, database, "entry-counts"],
    queryFn: async (): Promise<EntryCounts> => {
      const datastores = await queryClient.fetchQuery({ ...datastoresOf(database), staleTime: 0 });
      const [counts, calendars] = await Promise.all([
        countEntries(database),
        countCalendars(database, datastores),
      ]);
      // An import that brought no entry may have left blocks all the same.
      const counted = new Map([...datastores.map(({ _id }) => [_id, 0] as const), ...counts]);
      return new Map([...counted].map(([id, count]) => [id, count - (calendars.get(id) ?? 0)]));
    },
  });
}

async function countEntries(database: string, filters: readonly UiFilter[] = []): Promise<EntryCounts> {
  const request: QueryGroupsRequest = {
    ...{ database, entity: "blocks", groupField: "datastoreId" },
    filters: [{ field: "isEntry", operator: "eq", value: true }, ...filters],
  };
  const { groups } = await ask<Groups>(DataGridIpcChannel.QUERY_GROUPS, request);
  return new Map(groups.map(({ value, count }) => [value, count]));
}

/** They are entries themselves, beside the events that people count. */
async function countCalendars(database: string, datastores: readonly UiDatastore[]): Promise<EntryCounts> {
  const ids = datastores
    .filter(({ datasourceName }) => datasourceName === ICS_CALENDAR.id)
    .map(({ _id }) => _id);
  if (ids.length === 0) return new Map();
  return countEntries(database, [
    { field: "datastoreId", operator: "in", value: ids },
    { field: "container", operator: "isNull" },
  ]);
}

/** "94 conversations". */
export function describeEntries({ datasourceName }: UiDatastore, count: number): string {
  const [one, many] = kindOf(datasourceName).entry;
  return countOf(count, one, many);
}

/** Tells what an import brought to a source in its entries. */
export function useBroughtEntries() {
  const { data: datastores } = useDatastores();
  const counts = useEntryCounts();
  return useCallback(
    (datastoreId: number | null | undefined, addedBlocks: number | undefined) =>
      describeBrought(
        datastores?.find(({ _id }) => _id === datastoreId),
        counts,
        addedBlocks,
      ),
    [datastores, counts],
  );
}

/** The same for an import that has just ended. */
export async function fetchBroughtEntries(vaultId: string, datastoreId: number, addedBlocks: number) {
  const [datastores, counts] = await Promise.all([
    queryClient.fetchQuery({ ...datastoresOf(vaultId), staleTime: 0 }),
    queryClient.fetchQuery({ ...entryCountsOf(vaultId), staleTime: 0 }),
  ]);
  return describeBrought(
    datastores.find(({ _id }) => _id === datastoreId),
    counts,
    addedBlocks,
  );
}

/** As long as nothing else has changed the source, an import brought all that it holds. */
function describeBrought(
  datastore: UiDatastore | undefined,
  counts: EntryCounts | undefined,
  addedBlocks: number | undefined,
): string | undefined {
  const count = datastore && counts?.get(datastore._id);
  return count && datastore.blockCount === addedBlocks ? describeEntries(datastore, count) : undefined;
}
