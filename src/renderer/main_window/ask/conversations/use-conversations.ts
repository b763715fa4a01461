import { keepPreviousData, useInfiniteQuery, useQuery } from "@tanstack/react-query";
import { AgentEventType } from "../../../../../shared/agent/agent-event-type.ts";
import type { ListThreadsRequest } from "../../../../../shared/agent/agent-requests.ts";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { ask } from "../../bridge/ask.ts";
import { usePushed } from "../../bridge/use-pushed.ts";
import { queryClient } from "../../queries/query-client.ts";
import { useVault } from "../../queries/vault-context.ts";
import { nameConversation } from "./name-conversation.ts";

export interface ConversationFilter {
  readonly search: string;
  readonly isArchived: boolean;
  /** Only those with this project's assistant. */
  readonly projectId?: number | undefined;
}

const FAMILY = "conversations";

/** What changes the list: names, and who was last heard of. */
const CHANGES = [
  AgentEventType.THREAD_UPDATED,
  AgentEventType.MEMORY_CLEARED,
  AgentEventType.EXECUTION_QUEUED,
  AgentEventType.STREAM_COMPLETE,
];

/** The conversations of the vault, the latest first. */
export function useConversations({ search, isArchived, projectId }: ConversationFilter) {
  const { id: vaultId } = useVault();
  usePushed(CHANGES, () => void refetchConversations());
  return useInfiniteQuery({
    queryKey: [FAMILY, vaultId, search, isArchived, projectId],
    queryFn: async ({ pageParam: offset }) => {
      const agent = projectId === undefined ? {} : { agent: `project:${vaultId}:${projectId}` };
      const request: ListThreadsRequest = {
        vaultId,
        offset,
        filters: { isArchived, ...agent },
        ...(search && { search }),
      };
      const page = await ask(AgentIpcChannel.LIST_THREADS, request);
      return { ...page, threads: page.threads.map(nameConversation) };
    },
    initialPageParam: 0,
    getNextPageParam: ({ hasMore, offset, threads }) => (hasMore ? offset + threads.length : undefined),
    placeholderData: keepPreviousData,
    // They are changed by other windows, bots and projects too.
    staleTime: 0,
  });
}

/** What can go along with these conversations, and what stays of them. */
export const useDeletionPreview = (threadIds: readonly string[]) =>
  useQuery({
    queryKey: [FAMILY, "deletion", ...threadIds],
    queryFn: () => ask(AgentIpcChannel.PREVIEW_THREAD_DELETION, { threadIds }),
    staleTime: 0,
    gcTime: 0,
  });

export const refetchConversations = (): Promise<void> =>
  queryClient.invalidateQueries({ queryKey: [FAMILY] });
