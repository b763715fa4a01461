import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import type { ConversationMemory } from "../conversations/conversation-memory.ts";
import { copyInThread } from "./copy-in-thread.ts";
import type { MemorySnapshot } from "./memory-snapshot.ts";

const ANY_AGENT = { getResourceId: () => "" };

/** Keeps states of an agent's conversations to which the user can go back. */
export class MemoryVersioning {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.memory.versioning");
  readonly #connection: QueryConnection;
  readonly #conversations: ConversationMemory;

  constructor(connection: QueryConnection, conversations: ConversationMemory) {
    this.#connection = connection;
    this.#conversations = conversations;
  }

  async createSnapshot(agentId: string, name: string): Promise<MemorySnapshot> {
    return copyInThread(this.#connection, this.#conversations.require(agentId), { kind: "snapshot", name });
  }

  /** The newest first. */
  async listSnapshots(agentId: string): Promise<MemorySnapshot[]> {
    return this.#connection.all<MemorySnapshot>(
      `SELECT id, agent_id AS agentId, name, created_at AS createdAt, thread_count AS threadCount,
         message_count AS messageCount, size_bytes AS sizeBytes
       FROM memory_snapshots WHERE agent_id = ? ORDER BY created_at DESC, rowid DESC`,
      agentId,
    );
  }

  /** Replaces the agent's conversations, which are kept as a snapshot themselves. */
  async restoreSnapshot(agentId: string, snapshotId: string): Promise<void> {
    this.#requireSnapshotOf(agentId, snapshotId);
    const memory = this.#conversations.require(agentId);
    const { unreadable } = await copyInThread(this.#connection, memory, { kind: "restore", snapshotId });
    if (unreadable > 0) {
      this.#logger.warn("Conversations that can't be read were left as they are", { agentId, unreadable });
    }
  }

  async deleteSnapshot(snapshotId: string): Promise<void> {
    await copyInThread(this.#connection, ANY_AGENT, { kind: "delete-snapshot", snapshotId });
  }

  /** Those with whom the kept conversations are. Some may be deleted. */
  listAgentIds(): string[] {
    const sql = "SELECT DISTINCT agent_id AS id FROM memory_snapshots";
    return this.#connection.all<{ id: string }>(sql).map(({ id }) => id);
  }

  /** What was said in a deleted vault is in no earlier state of any agent either. */
  async forgetVault(vaultId: string): Promise<void> {
    for (const agentId of this.listAgentIds()) {
      const work = { kind: "forget-vault", vaultId } as const;
      const { unreadable } = await copyInThread(this.#connection, { getResourceId: () => agentId }, work);
      const details = { agentId, unreadable };
      if (unreadable > 0) this.#logger.warn("Snapshots may still tell of a deleted vault", details);
    }
  }

  #requireSnapshotOf(agentId: string, snapshotId: string): void {
    const sql = "SELECT agent_id AS agentId FROM memory_snapshots WHERE id = ?";
    const snapshot = this.#connection.get<{ agentId: string }>(sql, snapshotId);
    if (!snapshot) throw new Error(`Snapshot ${snapshotId} not found`);
    if (snapshot.agentId !== agentId) {
      throw new Error(`Snapshot ${snapshotId} does not belong to agent ${agentId}`);
    }
  }
}
