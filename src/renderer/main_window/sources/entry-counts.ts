import { queryOptions, useQuery } from "@tanstack/react-query";
import { useCallback } from "react";
import { DataGridIpcChannel } from "../../../../shared/channels/data-grid.ts";
import type { QueryGroupsRequest } from "../../../../shared/data-grid/data-grid-requests.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { UiFilter } from "../../../../shared/data-grid/ui-records.ts";
import { ask } from "../bridge/ask.ts";
import { datastoresOf, useDatastores } from "../queries/datastores.ts";
import { queryClient } from "../queries/query-client.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { describeEntries, type EntryCounts } from "./describe-entries.ts";
import { CALENDARS, OTHERS, type OtherEntries } from "./other-entries.ts";

interface Groups {
  readonly groups: readonly { readonly value: number; readonly count: number }[];
}

type Counts = ReadonlyMap<number, number>;

/** How many conversations, notes or the like each source holds, by its `_id`. */
export const useEntryCounts = (): EntryCounts | undefined => useQuery(entryCountsOf(useVault().id)).data;

function entryCountsOf(database: string) {
  return queryOptions({
    queryKey: [QueryFamily.CONTENT, database, "entry-counts"],
    queryFn: async (): Promise<EntryCounts> => {
      const datastores = await queryClient.fetchQuery({ ...datastoresOf(database), staleTime: 0 });
      const [counts, calendars, ...others] = await Promise.all([
        countEntries(database),
        ...[CALENDARS, ...OTHERS].map((part) => countPart(database, datastores, part)),
      ]);
      const othersOf = new Map(others.flatMap((found) => [...found]));
      // An import that brought no entry may have left blocks all the same.
      const counted = new Map([...datastores.map(({ _id }) => [_id, 0] as const), ...counts!]);
      return new Map(
        [...counted].map(([id, count]) => [
          id,
          { all: count - (calendars!.get(id) ?? 0), others: othersOf.get(id) ?? 0 },
        ]),
      );
    },
  });
}

async function countEntries(database: string, filters: readonly UiFilter[] = []): Promise<Counts> {
  const request: QueryGroupsRequest = {
    database,
    entity: "blocks",
    groupField: "datastoreId",
    filters: [{ field: "isEntry", operator: "eq", value: true }, ...filters],
  };
  const { groups } = await ask<Groups>(DataGridIpcChannel.QUERY_GROUPS, request);
  return new Map(groups.map(({ value, count }) => [value, count]));
}

async function countPart(
  database: string,
  datastores: readonly UiDatastore[],
  { kinds, filter }: OtherEntries,
): Promise<Counts> {
  const ids = datastores.filter(({ datasourceName }) => kinds.includes(datasourceName)).map(({ _id }) => _id);
  if (ids.length === 0) return new Map();
  return countEntries(database, [{ field: "datastoreId", operator: "in", value: ids }, filter]);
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
  const hasBroughtAll = count && count.all > 0 && datastore.blockCount === addedBlocks;
  return hasBroughtAll ? describeEntries(datastore, count) : undefined;
}
