import type { AgentMemory } from "../conversations/agent-memory.ts";
import type { AgentMemoryExportThread } from "./agent-memory-export.ts";

// What replaces conversations must have all of them.
const ALL_MESSAGES = { lastMessages: Number.MAX_SAFE_INTEGER };

/** All that the agent remembers of its conversations. */
export async function readConversations(memory: AgentMemory): Promise<AgentMemoryExportThread[]> {
  const { messagePartsStore } = memory.getMemoryBackend();
  const conversations: AgentMemoryExportThread[] = [];
  for (const { id, title, vaultId, status, createdAt, updatedAt, metadata } of await memory.threads.list()) {
    const messages = await memory.history.recall(id, ALL_MESSAGES);
    const workingMemory = await memory.workingMemory.get(id);
    const { workingMemory: _keptApart, ...otherMetadata } = metadata;
    conversations.push({
      id,
      title,
      vaultId,
      status,
      metadata: otherMetadata,
      messages: messages.map(({ threadId: _threadId, ...message }) => message),
      parts: await messagePartsStore.getOrderedParts(id),
      createdAt: Date.parse(createdAt),
      updatedAt: Date.parse(updatedAt),
      ...(workingMemory !== null && { workingMemory }),
    });
  }
  return conversations;
}
