import { randomUUID } from "node:crypto";
import { gunzipSync, gzipSync } from "node:zlib";
import { z } from "zod";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import type { AgentMemory } from "../conversations/agent-memory.ts";
import { isRemembered, noteForgotten } from "../threads/forgotten-threads.ts";
import { type AgentMemoryExportThread, AgentMemoryExportThreadSchema } from "./agent-memory-export.ts";
import { inTransaction } from "./in-transaction.ts";
import type { MemorySnapshot } from "./memory-snapshot.ts";
import { putBackConversation } from "./put-back-conversation.ts";
import { readConversation, readConversations } from "./read-conversations.ts";

const SnapshotDocumentSchema = z.object({
  threads: z.array(AgentMemoryExportThreadSchema),
  /** By the ids of the conversations. */
  workingMemory: z.record(z.string(), z.unknown()),
});

// To read what is there takes longest. Nobody else has to wait for it unless they write all the time.
const ATTEMPTS_BESIDE_OTHERS = 3;

/** What an agent remembers at one time. */
interface CapturedMemory {
  readonly blob: Buffer;
  readonly threadCount: number;
  readonly messageCount: number;
}

export interface RestoredMemory {
  /** How many conversations can't be read. They stay beside those that come back. */
  readonly unreadable: number;
}

interface Backup extends CapturedMemory, RestoredMemory {
  readonly threadIds: readonly string[];
}

export async function createSnapshot(
  connection: QueryConnection,
  memory: AgentMemory,
  name: string,
): Promise<MemorySnapshot> {
  const conversations = await inTransaction(connection, "read", () => readConversations(memory));
  return keep(connection, memory, name, capture(conversations));
}

/** Replaces the agent's conversations, which are kept as well, or leaves all as it is. */
export async function restoreSnapshot(
  connection: QueryConnection,
  memory: AgentMemory,
  snapshotId: string,
): Promise<RestoredMemory> {
  const blob = readSnapshot(connection, memory.getResourceId(), snapshotId);
  const snapshot = readDocument(blob);
  const replace = async ({ threadIds, unreadable, ...captured }: Backup): Promise<RestoredMemory> => {
    const name = `Auto-backup before restore (${new Date().toISOString()})`;
    if (threadIds.length > 0) keep(connection, memory, name, captured);
    await replaceConversations(memory, threadIds, snapshot);
    return { unreadable };
  };

  for (let attempt = 0; attempt < ATTEMPTS_BESIDE_OTHERS; attempt += 1) {
    const version = readDataVersion(connection);
    const backup = await captureReadable(memory);
    const restored = await inTransaction(connection, "write", async () =>
      readDataVersion(connection) === version ? replace(backup) : undefined,
    );
    if (restored) return restored;
  }
  return inTransaction(connection, "write", async () => replace(await captureReadable(memory)));
}

/** Deletes an earlier state. What nothing else holds is forgotten, like whatever is deleted. */
export async function deleteSnapshot(connection: QueryConnection, snapshotId: string): Promise<void> {
  const copies = listCopies(connection);
  const elsewhere = new Set(copies.flatMap(({ id, threadIds }) => (id === snapshotId ? [] : threadIds)));
  const threadIds = copies.find(({ id }) => id === snapshotId)?.threadIds ?? [];
  await inTransaction(connection, "write", async () => {
    connection.run("DELETE FROM memory_snapshots WHERE id = ?", snapshotId);
    noteLost(
      connection,
      threadIds.filter((threadId) => !elsewhere.has(threadId)),
    );
  });
}

/** The conversations that any agent's earlier states hold. */
export function listThreadsInSnapshots(connection: QueryConnection): string[] {
  return listCopies(connection).flatMap(({ threadIds }) => threadIds);
}

/** Takes what was said in a vault out of the agent's earlier states. Gives how many can't be read. */
export function forgetVaultInSnapshots(
  connection: QueryConnection,
  agentId: string,
  vaultId: string,
): { readonly unreadable: number } {
  const sql = "SELECT id FROM memory_snapshots WHERE agent_id = ?";
  let unreadable = 0;
  for (const { id } of connection.all<{ id: string }>(sql, agentId)) {
    try {
      forgetVault(connection, id, readSnapshot(connection, agentId, id), vaultId);
    } catch {
      unreadable += 1;
    }
  }
  return { unreadable };
}

function forgetVault(connection: QueryConnection, id: string, blob: Buffer, vaultId: string): void {
  const { threads, workingMemory } = readDocument(blob);
  const others = threads.filter((thread) => thread.vaultId !== vaultId);
  if (others.length === threads.length) return;
  noteLost(
    connection,
    threads.filter((thread) => thread.vaultId === vaultId).map((thread) => thread.id),
  );
  if (others.length === 0) {
    connection.run("DELETE FROM memory_snapshots WHERE id = ?", id);
    return;
  }
  const left = pack(others, Object.fromEntries(others.map((each) => [each.id, workingMemory[each.id]])));
  connection.run(
    `UPDATE memory_snapshots SET messages_blob = @blob, size_bytes = @sizeBytes,
       thread_count = @threadCount, message_count = @messageCount WHERE id = @id`,
    { ...left, sizeBytes: left.blob.length, id },
  );
}

const readDocument = (blob: Buffer) => SnapshotDocumentSchema.parse(JSON.parse(gunzipSync(blob).toString()));

function listCopies(connection: QueryConnection) {
  return connection
    .all<{ id: string; agentId: string }>("SELECT id, agent_id AS agentId FROM memory_snapshots")
    .map(({ id, agentId }) => ({ id, threadIds: listThreadsIn(readSnapshot(connection, agentId, id)) }));
}

function listThreadsIn(blob: Buffer): string[] {
  try {
    return readDocument(blob).threads.map((thread) => thread.id);
  } catch {
    // What can't be read can't be put back either.
    return [];
  }
}

function noteLost(connection: QueryConnection, threadIds: readonly string[]): void {
  for (const id of threadIds) if (!isRemembered(connection, id)) noteForgotten(connection, id);
}

function capture(conversations: readonly AgentMemoryExportThread[]): CapturedMemory {
  return pack(
    conversations.map(({ workingMemory: _keptApart, ...thread }) => thread),
    Object.fromEntries(conversations.map(({ id, workingMemory = null }) => [id, workingMemory])),
  );
}

function pack(
  threads: z.input<typeof SnapshotDocumentSchema>["threads"],
  workingMemory: Readonly<Record<string, unknown>>,
): CapturedMemory {
  return {
    blob: gzipSync(JSON.stringify({ threads, workingMemory })),
    threadCount: threads.length,
    messageCount: threads.reduce((count, { messages }) => count + messages.length, 0),
  };
}

/** Without what is damaged, which may be the very reason to restore. */
async function captureReadable(memory: AgentMemory): Promise<Backup> {
  const threads = await memory.threads.list();
  const conversations: AgentMemoryExportThread[] = [];
  for (const thread of threads) {
    const conversation = await readConversation(memory, thread).catch(() => null);
    if (conversation) conversations.push(conversation);
  }
  const threadIds = conversations.map(({ id }) => id);
  return { ...capture(conversations), threadIds, unreadable: threads.length - threadIds.length };
}

function keep(
  connection: QueryConnection,
  memory: AgentMemory,
  name: string,
  { blob, ...counts }: CapturedMemory,
): MemorySnapshot {
  const snapshot: MemorySnapshot = {
    id: randomUUID(),
    agentId: memory.getResourceId(),
    name,
    createdAt: Date.now(),
    ...counts,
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

async function replaceConversations(
  memory: AgentMemory,
  replacedIds: readonly string[],
  { threads, workingMemory }: z.output<typeof SnapshotDocumentSchema>,
): Promise<void> {
  const { threadManager } = memory.getMemoryBackend();
  // What its runs have left behind stays: it belongs to the conversations that come back.
  for (const id of replacedIds) await threadManager.takeOut(id);
  for (const thread of threads) {
    await putBackConversation(memory, { ...thread, workingMemory: workingMemory[thread.id] });
  }
}

/** Another one as soon as somebody else has changed the database. */
function readDataVersion({ raw }: QueryConnection): unknown {
  return raw.pragma("data_version", { simple: true });
}

function readSnapshot(connection: QueryConnection, agentId: string, snapshotId: string): Buffer {
  const sql = "SELECT messages_blob AS blob FROM memory_snapshots WHERE id = ? AND agent_id = ?";
  const snapshot = connection.get<{ blob: Buffer }>(sql, snapshotId, agentId);
  if (!snapshot) throw new Error(`Snapshot ${snapshotId} not found`);
  return snapshot.blob;
}
