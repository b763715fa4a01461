import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { type AgentThread, type AgentThreadRow, toAgentThread } from "./agent-thread.ts";

/** Whatever went on from a conversation, with or without another model. */
const GOING_ON = `
  SELECT id FROM agent_threads WHERE CASE WHEN json_valid(metadata) THEN metadata ->> '$.parentThreadId' END = ?`;

/**
 * What "Ask again" has put into the archive of these conversations, the oldest first, unless another conversation goes on from
 * there as well.
 */
export function listFormerVersions(connection: QueryConnection, threadIds: readonly string[]): string[] {
  const find = (threadId: unknown): AgentThread | undefined => {
    const sql = "SELECT * FROM agent_threads WHERE id = ?";
    const row = typeof threadId === "string" && connection.get<AgentThreadRow>(sql, threadId);
    return row ? toAgentThread(row) : undefined;
  };
  const known = new Set(threadIds);
  // It grows meanwhile: former versions have former ones themselves.
  for (const threadId of known) {
    const { parentThreadId, forkType } = find(threadId)?.metadata ?? {};
    const former = find(parentThreadId);
    // Who goes on with another model leaves the former conversation as it was.
    if (former?.status !== "archived" || forkType) continue;
    const goingOn = connection.all<{ id: string }>(GOING_ON, former.id);
    if (goingOn.every(({ id }) => known.has(id))) known.add(former.id);
  }
  const given = new Set(threadIds);
  return [...known].filter((id) => !given.has(id)).reverse();
}
