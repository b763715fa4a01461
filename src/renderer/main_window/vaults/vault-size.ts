import { useQuery } from "@tanstack/react-query";
import { DataGridIpcChannel } from "../../../../shared/channels/data-grid.ts";
import { VaultIpcChannel } from "../../../../shared/channels/vault.ts";
import type {
  DataGridQueryRequest,
  DataGridQueryResponse,
} from "../../../../shared/data-grid/data-grid-requests.ts";
import type { VaultDashboardStats } from "../../../main/services/vault/dashboard/dashboard-records.ts";
import { ask } from "../bridge/ask.ts";
import { PROJECT_DOMAIN } from "../queries/datastores.ts";
import { QueryFamily } from "../queries/query-family.ts";

/** How much a vault holds. One that can't be read counts as empty. */
export const useVaultSize = (vaultId: string) =>
  useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "size"],
    queryFn: () => ask<VaultDashboardStats>(VaultIpcChannel.DASHBOARD_STATS, { vaultId }),
  });

/** How many sources a vault has. Unknown for one that can't be read. */
export function useSourceCount(vaultId: string) {
  const count = async (filters: DataGridQueryRequest["filters"]) => {
    const request: DataGridQueryRequest = {
      database: vaultId,
      entity: "datastores",
      filters,
      sorts: [],
      pagination: { limit: 1, offset: 0 },
    };
    return (await ask<DataGridQueryResponse>(DataGridIpcChannel.QUERY, request)).totalCount;
  };
  const ofProjects = [{ field: "sourceDomain", operator: "eq", value: PROJECT_DOMAIN }];
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "source-count"],
    queryFn: async () => (await count([])) - (await count(ofProjects)),
  });
}
