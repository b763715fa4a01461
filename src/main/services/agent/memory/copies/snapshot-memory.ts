import { randomUUID } from "node:crypto";
import { gunzipSync, gzipSync } from "node:zlib";
import { z } from "zod";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { AgentMemory } from "../conversations/agent-memory.ts";
import { AgentMemoryExportThreadSchema } from "./agent-memory-export.ts";
import type { MemorySnapshot } from "./memory-snapshot.ts";
import { putBackConversation } from "./put-back-conversation.ts";
import { readConversations } from "./read-conversations.ts";

const SnapshotDocumentSchema = z.object({
  threads: z.array(AgentMemoryExportThreadSchema),
  /** By the ids of the conversations. */
  workingMemory: z.record(z.string(), z.unknown()),
});

export interface RestoredMemory {
  readonly threadCount: number;
  /** Why what was there before could not be kept. */
  readonly backupError?: string;
}

export async function createSnapshot(
  connection: QueryConnection,
  memory: AgentMemory,
  name: string,
): Promise<MemorySnapshot> {
  const conversations = await readConversations(memory);
  const document: z.input<typeof SnapshotDocumentSchema> = {
    threads: conversations.map(({ workingMemory: _keptApart, ...thread }) => thread),
    workingMemory: Object.fromEntries(
      conversations.map(({ id, workingMemory = null }) => [id, workingMemory]),
    ),
  };
  const blob = gzipSync(JSON.stringify(document));
  const snapshot: MemorySnapshot = {
    ...{ id: randomUUID(), agentId: memory.getResourceId(), name, createdAt: Date.now() },
    threadCount: conversations.length,
    messageCount: conversations.reduce((count, { messages }) => count + messages.length, 0),
    sizeBytes: blob.length,
  };
  connection.run(
    `INSERT INTO memory_snapshots
       (id, agent_id, name, created_at, messages_blob, thread_count, message_count, size_bytes)
     VALUES (@id, @agentId, @name, @createdAt, @blob, @threadCount, @messageCount, @sizeBytes)`,
    { ...snapshot, blob },
  );
  return snapshot;
}

/** Replaces all conversations of the agent. Belongs into a transaction. */
export async function restoreSnapshot(
  connection: QueryConnection,
  memory: AgentMemory,
  snapshotId: string,
  vaultIds: readonly string[],
): Promise<RestoredMemory> {
  const blob = readSnapshot(connection, memory.getResourceId(), snapshotId);
  const backupError = await backUp(connection, memory);
  const { threads, workingMemory } = SnapshotDocumentSchema.parse(JSON.parse(gunzipSync(blob).toString()));

  const { threadManager } = memory.getMemoryBackend();
  for (const { id } of await memory.threads.list()) {
    // The journal of its runs stays: it belongs to the conversations that come back.
    await threadManager.forget(id);
    await threadManager.delete(id);
  }
  for (const thread of threads) {
    await putBackConversation(memory, { ...thread, workingMemory: workingMemory[thread.id] }, vaultIds);
  }
  return { threadCount: threads.length, ...(backupError !== undefined && { backupError }) };
}

function readSnapshot(connection: QueryConnection, agentId: string, snapshotId: string): Buffer {
  const row = connection.get<{ agentId: string; blob: Buffer }>(
    "SELECT agent_id AS agentId, messages_blob AS blob FROM memory_snapshots WHERE id = ?",
    snapshotId,
  );
  if (!row) throw new Error(`Snapshot ${snapshotId} not found`);
  if (row.agentId !== agentId) {
    throw new Error(`Snapshot ${snapshotId} does not belong to agent ${agentId}`);
  }
  return row.blob;
}

// What is damaged can't be backed up, and may be the very reason to restore.
async function backUp(connection: QueryConnection, memory: AgentMemory): Promise<string | undefined> {
  try {
    await createSnapshot(connection, memory, `Auto-backup before restore (${new Date().toISOString()})`);
    return undefined;
  } catch (error) {
    return messageOf(error);
  }
}
