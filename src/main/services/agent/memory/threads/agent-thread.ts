import { type PlainRecord, parseRecord } from "../../../../../../shared/values.ts";

export type AgentThreadStatus = "active" | "archived";

/** What others keep with a conversation: its model, its scope, where it comes from. */
export type ThreadMetadata = Readonly<PlainRecord>;

/** A conversation between the user and an agent. Times are ISO-8601 texts. */
export interface AgentThread {
  readonly id: string;
  readonly creatorAgentId: string;
  /** Empty for a conversation that belongs to every vault. */
  readonly vaultId: string;
  readonly title: string;
  readonly status: AgentThreadStatus;
  /** Unused: what the conversation may read is among its metadata. */
  readonly scopeLock: ThreadMetadata | null;
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly metadata: ThreadMetadata;
}

export interface AgentThreadRow {
  readonly id: string;
  readonly creator_agent_id: string;
  readonly vault_id: string;
  readonly title: string;
  readonly status: AgentThreadStatus;
  readonly scope_lock: string | null;
  readonly created_at: string;
  readonly updated_at: string;
  readonly metadata: string;
}

export function toAgentThread(row: AgentThreadRow): AgentThread {
  return {
    id: row.id,
    creatorAgentId: row.creator_agent_id,
    vaultId: row.vault_id,
    title: row.title,
    status: row.status,
    scopeLock: parseRecord(row.scope_lock) ?? null,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    metadata: parseRecord(row.metadata) ?? {},
  };
}

export function toAgentThreadRow(thread: AgentThread): AgentThreadRow {
  return {
    id: thread.id,
    creator_agent_id: thread.creatorAgentId,
    vault_id: thread.vaultId,
    title: thread.title,
    status: thread.status,
    scope_lock: thread.scopeLock && JSON.stringify(thread.scopeLock),
    created_at: thread.createdAt,
    updated_at: thread.updatedAt,
    metadata: JSON.stringify(thread.metadata),
  };
}
