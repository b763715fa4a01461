import { keepPreviousData, type UseQueryResult, useQuery } from "@tanstack/react-query";
import { DataGridIpcChannel } from "../../../../shared/channels/data-grid.ts";
import { VaultIpcChannel } from "../../../../shared/channels/vault.ts";
import type {
  DataGridQueryRequest,
  DataGridQueryResponse,
} from "../../../../shared/data-grid/data-grid-requests.ts";
import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import type {
  ActivityFeed,
  ActivityTrend,
  DatasourceBreakdown,
  DatastoreBreakdown,
  VaultDashboardStats,
} from "../../../main/services/vault/dashboard/dashboard-records.ts";
import { ask } from "../bridge/ask.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";

const LATEST_ENTRIES = 30;
const LATEST_EVENTS = 12;

function useOfVault<Answer>(channel: string, request: object = {}): UseQueryResult<Answer> {
  const { id: vaultId } = useVault();
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, channel, request],
    queryFn: () => ask<Answer>(channel, { vaultId, ...request }),
    placeholderData: keepPreviousData,
  });
}

export const useDashboardStats = () => useOfVault<VaultDashboardStats>(VaultIpcChannel.DASHBOARD_STATS);
export const useKinds = () => useOfVault<DatasourceBreakdown>(VaultIpcChannel.DATASOURCE_BREAKDOWN);
export const useSources = () => useOfVault<DatastoreBreakdown>(VaultIpcChannel.DATASTORE_BREAKDOWN);
export const useTrend = (days: number) => useOfVault<ActivityTrend>(VaultIpcChannel.ACTIVITY_TREND, { days });
export const useLatestActivity = () =>
  useOfVault<ActivityFeed>(VaultIpcChannel.ACTIVITY_FEED, {
    pagination: { limit: LATEST_EVENTS, offset: 0 },
  });

/** The conversations, notes and whatever else can be opened, those written last first. */
export function useLatestEntries(): UseQueryResult<DataGridQueryResponse<UiBlock>> {
  const { id: database } = useVault();
  const request: DataGridQueryRequest = {
    database,
    entity: "blocks",
    view: "latest-entries",
    filters: [{ field: "isEntry", operator: "eq", value: true }],
    sorts: [{ field: "editedTime", direction: "desc" }],
    pagination: { limit: LATEST_ENTRIES, offset: 0 },
  };
  return useQuery({
    queryKey: [QueryFamily.CONTENT, database, "latest-entries"],
    queryFn: () => ask<DataGridQueryResponse<UiBlock>>(DataGridIpcChannel.QUERY, request),
    placeholderData: keepPreviousData,
  });
}
