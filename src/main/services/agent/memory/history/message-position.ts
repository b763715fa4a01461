import type { AgentMessage } from "../messages/agent-message.ts";

/** Where a message stands in its conversation: several can have the same time. */
export type MessagePosition = Pick<AgentMessage, "createdAt" | "id">;

export function isBefore(one: MessagePosition, other: MessagePosition): boolean {
  return one.createdAt === other.createdAt ? one.id < other.id : one.createdAt < other.createdAt;
}
