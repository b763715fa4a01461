import { keepPreviousData, type UseQueryResult, useQuery } from "@tanstack/react-query";
import { ProjectIpcChannel } from "../../../../shared/channels/projects.ts";
import { VaultIpcChannel } from "../../../../shared/channels/vault.ts";
import type { ProjectResponse } from "../../../../shared/projects/project-record.ts";
import type {
  ActivityFeed,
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

/** How much each source holds. */
export function useSources(): UseQueryResult<DatastoreBreakdown> {
  const { id: vaultId } = useVault();
  const channel = VaultIpcChannel.DATASTORE_BREAKDOWN;
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, channel],
    queryFn: async () => {
      const [{ items }, { projects }] = await Promise.all([
        ask<DatastoreBreakdown>(channel, { vaultId }),
        ask<{ projects: readonly ProjectResponse[] }>(ProjectIpcChannel.LIST, { vaultId, status: "all" }),
      ]);
      const documents = projects.map(({ datastoreId }) => datastoreId);
      const sources = items.filter(({ datastoreId }) => !documents.includes(datastoreId));
      return { items: sources, totalBlocks: sources.reduce((sum, { blockCount }) => sum + blockCount, 0) };
    },
    placeholderData: keepPreviousData,
  });
}
export const useLatestActivity = () =>
  useOfVault<ActivityFeed>(VaultIpcChannel.ACTIVITY_FEED, {
    pagination: { limit: LATEST_EVENTS, offset: 0 },
  });
