/*
 * Three paged queries supply what has happened in a vault: the recorded feed, rewinds, and changes
 * by agents. Each turns the same filters into a request through toFeedFilters and asks the main
 * process over IPC, beginning at offset 0. The first works out its next offset from the pages it
 * holds, while the other two take it from the last answer. As the filters are part of each key,
 * another choice is another query, and the former pages stay on show until its first page is
 * there.
 */
import { keepPreviousData, useInfiniteQuery } from "@tanstack/react-query";
import {
  AGENT_CHANGES_ENTITY,
  type AgentChangePage,
  type ListChangesRequest,
} from "../../../../shared/agent/agent-change.ts";
import { AgentIpcChannel } from "../../../../shared/channels/agent.ts";
import { DatastoreIpcChannel } from "../../../../shared/channels/datastore.ts";
import { VaultIpcChannel } from "../../../../shared/channels/vault.ts";
import type {
  ListRewindsRequest,
  RewindPage,
} from "../../../main/services/datastore/review/review-records.ts";
import { ask } from "../bridge/ask.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { type ActivityFilters, CHANGES_BY_ASSISTANTS, REWINDS, toFeedFilters } from "./activity-filters.ts";

const PAGE_SIZE = 100;

/** What the vault has recorded, page by page. */
export function useRecord(filters: ActivityFilters) {
  const { id: vaultId } = useVault();
  return useInfiniteQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "history", filters],
    initialPageParam: 0,
    queryFn: ({ pageParam: offset }) =>
      ask(VaultIpcChannel.ACTIVITY_FEED, {
        vaultId,
        filters: toFeedFilters(filters),
        pagination: { limit: PAGE_SIZE, offset },
      }),
    // Counts pages and not entries: after two pages the next offset is 2 * 100 = 200. That holds
    // only as long as the request's limit is PAGE_SIZE too.
    getNextPageParam: ({ hasMore }, pages) => (hasMore ? pages.length * PAGE_SIZE : undefined),
    placeholderData: keepPreviousData,
  });
}

/** When sources went back to an earlier state, page by page. */
export function useRewinds(filters: ActivityFilters) {
  const { id: vaultId } = useVault();
  return useInfiniteQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "rewinds", filters],
    initialPageParam: 0,
    queryFn: async ({ pageParam: offset }): Promise<RewindPage> => {
      // Without a chosen kind the rewinds are wanted as well. Any other kind gets one empty, last
      // page with no request made, so the hook can be called whatever the filters are.
      const { kind = REWINDS } = filters;
      if (kind !== REWINDS) return { rewinds: [], nextOffset: null };
      const { datastoreId, dateRange } = toFeedFilters(filters);
      const request: ListRewindsRequest = { vaultId, datastoreId, since: dateRange?.start, offset };
      return ask(DatastoreIpcChannel.LIST_REWINDS, request);
    },
    getNextPageParam: ({ nextOffset }) => nextOffset ?? undefined,
    placeholderData: keepPreviousData,
  });
}

/** What agents and programs outside have changed in the vault, page by page. */
export function useChanges(filters: ActivityFilters) {
  const { id: vaultId } = useVault();
  return useInfiniteQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, AGENT_CHANGES_ENTITY, filters],
    initialPageParam: 0,
    queryFn: async ({ pageParam: offset }): Promise<AgentChangePage> => {
      const { kind = CHANGES_BY_ASSISTANTS } = filters;
      if (kind !== CHANGES_BY_ASSISTANTS) return { changes: [], nextOffset: null };
      const { datastoreId, dateRange } = toFeedFilters(filters);
      // Only the start of the range goes along, and since is undefined where no range is set.
      const request: ListChangesRequest = { vaultId, datastoreId, since: dateRange?.start, offset };
      return ask(AgentIpcChannel.LIST_CHANGES, request);
    },
    getNextPageParam: ({ nextOffset }) => nextOffset ?? undefined,
    placeholderData: keepPreviousData,
    // What programs outside change is not always told.
    staleTime: 0,
  });
}
