import { keepPreviousData, type UseQueryResult, useQuery } from "@tanstack/react-query";
import { VaultIpcChannel } from "../../../../shared/channels/vault.ts";
import type {
  ActivityFeed,
  ActivityTrend,
  DatasourceBreakdown,
  DatastoreBreakdown,
} from "../../../main/services/vault/dashboard/dashboard-records.ts";
import { ask } from "../bridge/ask.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";

const LATEST_EVENTS = 12;

function useOfVault<Answer>(channel: string, request: object = {}): UseQueryResult<Answer> {
  const { id: vaultId } = useVault();
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, channel, request],
    queryFn: () => ask<Answer>(channel, { vaultId, ...request }),
    placeholderData: keepPreviousData,
  });
}

export const useKinds = () => useOfVault<DatasourceBreakdown>(VaultIpcChannel.DATASOURCE_BREAKDOWN);
export const useSources = () => useOfVault<DatastoreBreakdown>(VaultIpcChannel.DATASTORE_BREAKDOWN);
export const useTrend = (days: number) => useOfVault<ActivityTrend>(VaultIpcChannel.ACTIVITY_TREND, { days });
export const useLatestActivity = () =>
  useOfVault<ActivityFeed>(VaultIpcChannel.ACTIVITY_FEED, {
    pagination: { limit: LATEST_EVENTS, offset: 0 },
  });
