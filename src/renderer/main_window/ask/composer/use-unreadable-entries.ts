import { useQuery } from "@tanstack/react-query";
import type { FindUnreadableBlocksRequest } from "../../../../../shared/agent/agent-requests.ts";
import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { ProjectEntity } from "../../../../../shared/channels/projects.ts";
import { ask } from "../../bridge/ask.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import type { Draft } from "./draft.ts";
import { toScopeParams } from "./scope.ts";

interface Asker {
  readonly vaultId: string;
  readonly thread: AgentThreadSummary | undefined;
  readonly agentId: string | undefined;
}

/**
 * The attached entries that the conversation may not read, by their ids. Nobody waits for that while writing, only a message
 * that is to be sent. Where it can't be found out, the answer itself tells.
 */
export function useUnreadableEntries({ attachments, scope }: Draft, { vaultId, thread, agentId }: Asker) {
  const blockIds = attachments.flatMap(({ kind, id }) => (kind === "entry" ? id : []));
  const request: FindUnreadableBlocksRequest = {
    vaultId,
    blockIds,
    scopeParams: scope && toScopeParams(scope),
    ...(thread ? { threadId: thread.id } : { agentId }),
  };
  const { data, isFetching } = useQuery({
    // What a project covers changes with its rules, and the conversation's own limit with what was sent.
    queryKey: [
      QueryFamily.CONTENT,
      vaultId,
      ProjectEntity.SCOPE_RULES,
      "unreadable",
      request,
      thread?.metadata.scopeLock,
    ],
    queryFn: () => ask(AgentIpcChannel.FIND_UNREADABLE_BLOCKS, request),
    enabled: blockIds.length > 0,
  });
  const unreadable = new Set(data?.blockIds);
  // What was refused before may be allowed by now.
  return { unreadable, isUnknown: isFetching && (!data || unreadable.size > 0) };
}
