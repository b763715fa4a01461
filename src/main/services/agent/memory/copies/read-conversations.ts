import type { AgentMemory } from "../conversations/agent-memory.ts";
import type { AgentThread } from "../threads/agent-thread.ts";
import { type AgentMemoryExportThread, AgentMemoryExportThreadSchema } from "./agent-memory-export.ts";

// What replaces conversations must have all of them.
const ALL_MESSAGES = { lastMessages: Number.MAX_SAFE_INTEGER };

/** All that the agent remembers of its conversations. */
export async function readConversations(memory: AgentMemory): Promise<AgentMemoryExportThread[]> {
  const conversations: AgentMemoryExportThread[] = [];
  for (const thread of await memory.threads.list())
    conversations.push(await readConversation(memory, thread));
  return conversations;
}

/** Fails where it could not be put back again. */
export async function readConversation(
  memory: AgentMemory,
  { id, title, vaultId, status, createdAt, updatedAt, metadata }: AgentThread,
): Promise<AgentMemoryExportThread> {
  const { messagePartsStore } = memory.getMemoryBackend();
  const messages = await memory.history.recall(id, ALL_MESSAGES);
  const { workingMemory, ...otherMetadata } = metadata;
  return AgentMemoryExportThreadSchema.parse({
    id,
    title,
    vaultId,
    status,
    metadata: otherMetadata,
    messages,
    parts: await messagePartsStore.getOrderedParts(id),
    createdAt: Date.parse(createdAt),
    updatedAt: Date.parse(updatedAt),
    ...(workingMemory != null && { workingMemory }),
  });
}
