import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { type AgentThread, type AgentThreadRow, toAgentThread } from "./agent-thread.ts";

const SAID_SINCE = "SELECT 1 FROM agent_messages WHERE thread_id = ? AND created_at > ? LIMIT 1";

/**
 * What "Ask again" has put into the archive of these conversations, the oldest first. Where somebody has taken a version out
 * of there, or went on in it, it is a conversation of its own, and it stays as well while another one goes on from it.
 */
export function listFormerVersions(connection: QueryConnection, threadIds: readonly string[]): string[] {
  const find = (threadId: unknown): AgentThread | undefined => {
    const sql = "SELECT * FROM agent_threads WHERE id = ?";
    const row = typeof threadId === "string" && connection.get<AgentThreadRow>(sql, threadId);
    return row ? toAgentThread(row) : undefined;
  };
  const isEmpty = ({ id }: AgentThread) => !connection.get(SAID_SINCE, id, "");
  const going = new Set(threadIds);
  const found = new Set<string>();
  // It grows meanwhile: former versions have former ones themselves.
  for (const threadId of going) {
    const thread = find(threadId);
    const former = find(thread?.metadata.parentThreadId);
    if (!thread || !former || going.has(former.id)) continue;
    if (former.status !== "archived" || !isBranchOf(thread, former)) continue;
    if (connection.get(SAID_SINCE, former.id, thread.createdAt)) continue;
    // Where the question could not be asked again, all that was said is in the former version.
    if (isEmpty(thread) && !isEmpty(former)) continue;
    const { childThreadIds } = former.metadata;
    const others = Array.isArray(childThreadIds) ? childThreadIds.filter((id) => !going.has(id)) : [];
    if (others.some(find)) continue;
    going.add(former.id);
    found.add(former.id);
  }
  return [...found].reverse();
}

/** Not one that went on with another model: the former one was left as it was. */
function isBranchOf({ metadata }: AgentThread, { metadata: former }: AgentThread): boolean {
  // Earlier versions have handed this on to branches, which begin with the same model.
  return !metadata.forkType || (metadata.forkType === former.forkType && metadata._model === former._model);
}
