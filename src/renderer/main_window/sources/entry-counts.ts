import { useQuery } from "@tanstack/react-query";
import { useCallback } from "react";
import { DataGridIpcChannel } from "../../../../shared/channels/data-grid.ts";
import type { QueryGroupsRequest } from "../../../../shared/data-grid/data-grid-requests.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { ask } from "../bridge/ask.ts";
import { countOf } from "../formats/numbers.ts";
import { useDatastores } from "../queries/datastores.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { kindOf } from "./datasource-kinds.ts";

interface Groups {
  readonly groups: readonly { readonly value: number; readonly count: number }[];
}

/** How many conversations, notes or the like each source holds, by its `_id`. */
export function useEntryCounts(): ReadonlyMap<number, number> | undefined {
  const { id: database } = useVault();
  const request: QueryGroupsRequest = {
    database,
    entity: "blocks",
    groupField: "datastoreId",
    filters: [{ field: "isEntry", operator: "eq", value: true }],
  };
  return useQuery({
    queryKey: [QueryFamily.CONTENT, database, "entry-counts"],
    queryFn: async () => {
      const { groups } = await ask<Groups>(DataGridIpcChannel.QUERY_GROUPS, request);
      return new Map(groups.map(({ value, count }) => [value, count]));
    },
  }).data;
}

/** "94 conversations". */
export function describeEntries({ datasourceName }: UiDatastore, count: number): string {
  const [one, many] = kindOf(datasourceName).entry;
  return countOf(count, one, many);
}

/** What an import brought to a source, in its entries: as long as nothing else has changed it, all that it holds. */
export function useBroughtEntries() {
  const { data: datastores } = useDatastores();
  const counts = useEntryCounts();
  return useCallback(
    (datastoreId: number | null | undefined, addedBlocks: number | undefined): string | undefined => {
      const datastore = datastores?.find(({ _id }) => _id === datastoreId);
      const count = datastore && counts?.get(datastore._id);
      return count && datastore.blockCount === addedBlocks ? describeEntries(datastore, count) : undefined;
    },
    [datastores, counts],
  );
}
