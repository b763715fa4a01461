/*
 * Works out how large a vault is for display: entries are summed from its per-source counts,
 * sources are counted as rows of the datastores table.
 */
import { useQuery } from "@tanstack/react-query";
import type { DataGridQueryRequest } from "../../../../shared/data-grid/data-grid-requests.ts";
import { PROJECT_DOMAIN } from "../queries/datastores.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { queryRows } from "../queries/query-rows.ts";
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
  const count = (filters: Filters) => countSources(vaultId, filters);
  const ofProjects = [{ field: "sourceDomain", operator: "eq", value: PROJECT_DOMAIN }];
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "source-count"],
    // Projects are rows of the same table, so they are taken off: 12 rows with 3 projects among
    // them give 9. If either request fails, the whole query fails and no number is given.
    queryFn: async () => (await count([])) - (await count(ofProjects)),
  });
}

async function countSources(database: string, filters: Filters) {
  // Just the total is wanted, so one row per page keeps the answer small.
  const pagination = { limit: 1, offset: 0 };
  return (await queryRows({ database, entity: "datastores", filters, sorts: [], pagination })).totalCount;
}
