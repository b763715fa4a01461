import { useQuery } from "@tanstack/react-query";
import { DataGridIpcChannel } from "../../../../shared/channels/data-grid.ts";
import type {
  DataGridQueryRequest,
  DataGridQueryResponse,
} from "../../../../shared/data-grid/data-grid-requests.ts";
import { ask } from "../bridge/ask.ts";
import { PROJECT_DOMAIN } from "../queries/datastores.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { entryCountsOf } from "../sources/entry-counts.ts";

type Filters = DataGridQueryRequest["filters"];

/** How many conversations, notes or the like a vault holds. */
export const useEntryCount = (vaultId: string) =>
  useQuery({
    ...entryCountsOf(vaultId),
    select: (counts) => [...counts.values()].reduce((sum, { all }) => sum + all, 0),
  });

/** How many sources a vault has. Unknown for one that can't be read. */
export function useSourceCount(vaultId: string) {
  const count = (filters: Filters) => countIn(vaultId, "datastores", filters);
  const ofProjects = [{ field: "sourceDomain", operator: "eq", value: PROJECT_DOMAIN }];
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "source-count"],
    queryFn: async () => (await count([])) - (await count(ofProjects)),
  });
}

async function countIn(database: string, entity: DataGridQueryRequest["entity"], filters: Filters) {
  const request = { database, entity, filters, sorts: [], pagination: { limit: 1, offset: 0 } };
  return (await ask<DataGridQueryResponse>(DataGridIpcChannel.QUERY, request)).totalCount;
}
