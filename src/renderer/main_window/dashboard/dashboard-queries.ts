/*
 * Fetches the dashboard's figures and latest events through the bridge. The vault's id is part of
 * both query keys, so each vault has its own cached answer, and the previous data stays in sight
 * while another loads.
 */
import { keepPreviousData, type UseQueryResult, useQuery } from "@tanstack/react-query";
import { ProjectIpcChannel } from "../../../../shared/channels/projects.ts";
import { VaultIpcChannel } from "../../../../shared/channels/vault.ts";
import type {
  ActivityFeed,
  DatastoreBreakdown,
} from "../../../main/services/vault/dashboard/dashboard-records.ts";
import { ask } from "../bridge/ask.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";

/**
 * Only this many events are asked for, starting at offset 0.
 */
const LATEST_EVENTS = 12;

/** How much each source holds. */
export function useSources(): UseQueryResult<DatastoreBreakdown> {
  const { id: vaultId } = useVault();
  const channel = VaultIpcChannel.DATASTORE_BREAKDOWN;
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, channel],
    // Both requests run side by side, and if either fails the query fails.
    queryFn: async () => {
      const [{ items }, { projects }] = await Promise.all([
        ask(channel, { vaultId }),
        ask(ProjectIpcChannel.LIST, { vaultId, status: "all" }),
      ]);
      // Datastores that belong to projects, whatever their status, aren't counted as sources.
      const documents = projects.map(({ datastoreId }) => datastoreId);
      const sources = items.filter(({ datastoreId }) => !documents.includes(datastoreId));
      // The total is summed again after the filter: with 10, 20 and 5 blocks, the last a
      // project's, it is 30.
      return { items: sources, totalBlocks: sources.reduce((sum, { blockCount }) => sum + blockCount, 0) };
    },
    placeholderData: keepPreviousData,
  });
}

/** What the vault has recorded last. */
export function useLatestActivity(): UseQueryResult<ActivityFeed> {
  const { id: vaultId } = useVault();
  const channel = VaultIpcChannel.ACTIVITY_FEED;
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, channel],
    queryFn: () => ask(channel, { vaultId, pagination: { limit: LATEST_EVENTS, offset: 0 } }),
    placeholderData: keepPreviousData,
  });
}
