import { randomUUID } from "node:crypto";
import { sql } from "kysely";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { writeWithoutStalling } from "../../../../database/write-without-stalling.ts";
import type { MessagePosition } from "../history/message-position.ts";
import { type AgentRun, listRunsOfThread } from "../journal/agent-run.ts";
import {
  type AgentThread,
  type AgentThreadRow,
  type AgentThreadStatus,
  type ThreadMetadata,
  toAgentThread,
  toAgentThreadRow,
} from "./agent-thread.ts";
import { copyConversation } from "./copy-conversation.ts";
import { noteForgotten } from "./forgotten-threads.ts";
import { nameNewThread } from "./name-new-thread.ts";

export interface NewThread {
  readonly agentId: string;
  readonly vaultId: string;
  readonly title?: string;
  readonly metadata?: ThreadMetadata;
}

/**
 * Replaces the named entries whole; undefined removes one. A patch that depends on what is stored is a function, which is
 * not called for a conversation that does not exist.
 */
export type MetadataPatch = ThreadMetadata | ((stored: ThreadMetadata) => ThreadMetadata);

export interface ThreadFilter {
  readonly status?: AgentThreadStatus;
  readonly agentId?: string;
  /** Also those that belong to every vault. */
  readonly includesShared?: boolean;
  /** Part of the title. */
  readonly search?: string;
  /** Those in which the search was found elsewhere. */
  readonly foundIds?: readonly string[];
}

export interface ThreadListOptions extends ThreadFilter {
  readonly sortBy?: "title" | "created" | "updated";
  readonly sortOrder?: "asc" | "desc";
  readonly limit?: number;
  readonly offset?: number;
}

export interface ForkOptions {
  readonly targetAgentId: string;
  readonly summaryPrompt?: string;
}

// Whatever refers to a conversation, which can't be deleted before.
const CONTENT_TABLES = [
  "agent_command_artifacts",
  "agent_thread_summary_checkpoints",
  "agent_message_parts",
  "agent_messages",
];

// What was made of somebody's words.
const WORDS_IN_METADATA = { workingMemory: undefined, summaryPrompt: undefined };

const SORT_COLUMNS = { title: "title", created: "created_at", updated: "updated_at" } as const;
const NO_LIMIT = -1;

/** Keeps the conversations, without what was said in them. */
export class ThreadManager {
  readonly #connection: QueryConnection;

  constructor(connection: QueryConnection) {
    this.#connection = connection;
  }

  /** The table comes with the database. */
  async initialize(): Promise<void> {}

  create(thread: NewThread): Promise<AgentThread> {
    return this.#write(() => this.#insert(thread));
  }

  /** Keeps a conversation exactly as it once was. */
  putBack(thread: AgentThread): Promise<void> {
    return this.#write(() => this.#insertRow(toAgentThreadRow(thread)));
  }

  async get(threadId: string): Promise<AgentThread | null> {
    return this.#find(threadId) ?? null;
  }

  async list(vaultId: string, options: ThreadListOptions = {}): Promise<AgentThread[]> {
    const { sortBy = "updated", sortOrder, limit = NO_LIMIT, offset = 0 } = options;
    const page = this.#select(vaultId, options)
      .selectAll()
      .orderBy(SORT_COLUMNS[sortBy], (order) =>
        (sortOrder === "asc" ? order.asc() : order.desc()).collate("nocase"),
      )
      // Pages would otherwise repeat or miss conversations that are alike.
      .orderBy("id")
      .limit(limit)
      .offset(Math.max(offset, 0));
    return this.#connection.all<AgentThreadRow>(page.compile()).map(toAgentThread);
  }

  /** In all vaults, the oldest first. */
  async listAllOfAgent(agentId: string): Promise<AgentThread[]> {
    const sql = "SELECT * FROM agent_threads WHERE creator_agent_id = ? ORDER BY created_at, id";
    return this.#connection.all<AgentThreadRow>(sql, agentId).map(toAgentThread);
  }

  async count(vaultId: string, filter: ThreadFilter = {}): Promise<number> {
    const query = this.#select(vaultId, filter).select(({ fn }) => fn.countAll().as("count"));
    return this.#connection.get<{ count: number }>(query.compile())?.count ?? 0;
  }

  archive(threadId: string): Promise<void> {
    return this.updateStatus(threadId, "archived");
  }

  /** Refused by the database while something refers to the conversation. */
  async delete(threadId: string): Promise<void> {
    await this.#write(() => void this.#connection.run("DELETE FROM agent_threads WHERE id = ?", threadId));
  }

  /** Deletes a conversation and what was said in it. What its runs have left behind is noted, and goes a moment later. */
  async deleteWithContent(threadId: string): Promise<void> {
    await this.#write(() => {
      noteForgotten(this.#connection, threadId);
      this.#deleteRow(threadId);
    });
  }

  /** Deletes a conversation that an earlier state holds, and may bring back: nothing is forgotten. */
  async takeOut(threadId: string): Promise<void> {
    await this.#write(() => this.#deleteRow(threadId));
  }

  /** Empties a conversation and puts it away. Where its name was made from its words, it gets the one of a new one. */
  async forget(threadId: string): Promise<void> {
    await this.#write(() => {
      const thread = this.#find(threadId);
      if (!thread) return;
      noteForgotten(this.#connection, threadId);
      // Until the first question, it has the name with which it was begun.
      const wasAsked = hasMessages(this.#connection, threadId);
      this.#deleteContent(threadId);
      if (wasAsked) this.#forgetName(thread);
      this.#patchMetadata(threadId, WORDS_IN_METADATA);
      this.#update(threadId, "status", "archived");
    });
  }

  /** For one that an earlier version has cleared: it still has the name that was made from its words. */
  forgetNameOfCleared(threadId: string): Promise<void> {
    return this.#write(() => {
      const thread = this.#find(threadId);
      if (thread && !hasMessages(this.#connection, threadId)) this.#forgetName(thread);
    });
  }

  /** A new conversation that remembers where it comes from. Nothing that was said goes with it. */
  fork(threadId: string, { targetAgentId, summaryPrompt }: ForkOptions): Promise<AgentThread> {
    return this.#write(() => {
      const source = this.#find(threadId);
      return this.#insert({
        agentId: targetAgentId,
        vaultId: source?.vaultId ?? "",
        title: source ? `${source.title} (fork)` : "(fork)",
        metadata: { parentThreadId: threadId, ...(summaryPrompt && { summaryPrompt }) },
      });
    });
  }

  /**
   * A new conversation with all that was said before a message. The former one is put away, and each knows of the other.
   * Null where there is no such conversation.
   */
  branch(threadId: string, end: MessagePosition): Promise<AgentThread | null> {
    return this.#write(() => {
      const source = this.#find(threadId);
      if (!source) return null;
      const { childThreadIds, branchCount, forkType: _ofSource, ...metadata } = source.metadata;
      const { creatorAgentId: agentId, vaultId, title } = source;
      const thread = this.#insert({
        agentId,
        vaultId,
        title,
        metadata: { ...metadata, parentThreadId: threadId },
      });
      copyConversation(this.#connection, { from: threadId, to: thread.id, end });
      this.#patchMetadata(threadId, {
        childThreadIds: [...(Array.isArray(childThreadIds) ? childThreadIds : []), thread.id],
        branchCount: (typeof branchCount === "number" ? branchCount : 0) + 1,
      });
      this.#update(threadId, "status", "archived");
      return thread;
    });
  }

  async getParticipantAgents(threadId: string): Promise<string[]> {
    return this.#connection
      .all<{ id: string }>("SELECT DISTINCT agent_id AS id FROM agent_runs WHERE thread_id = ?", threadId)
      .map(({ id }) => id);
  }

  /** The oldest first. */
  async getRunHistory(threadId: string): Promise<AgentRun[]> {
    return listRunsOfThread(this.#connection, threadId);
  }

  /** Has the conversation count as changed now, since somebody goes on with it. */
  async touch(threadId: string): Promise<void> {
    await this.updateMetadata(threadId, {});
  }

  updateTitle(threadId: string, title: string): Promise<void> {
    return this.#write(() => this.#update(threadId, "title", title));
  }

  updateStatus(threadId: string, status: AgentThreadStatus): Promise<void> {
    return this.#write(() => this.#update(threadId, "status", status));
  }

  updateMetadata(threadId: string, patch: MetadataPatch): Promise<void> {
    return this.#write(() => this.#patchMetadata(threadId, patch));
  }

  /** Refused by the database, as a whole, while something refers to a run or a conversation. */
  async clear(): Promise<void> {
    await this.#write(() => {
      this.#connection.run("DELETE FROM agent_runs");
      this.#connection.run("DELETE FROM agent_threads");
    });
  }

  #write<Result>(write: () => Result): Promise<Result> {
    return writeWithoutStalling(() => this.#connection, write);
  }

  #find(threadId: string): AgentThread | undefined {
    const row = this.#connection.get<AgentThreadRow>("SELECT * FROM agent_threads WHERE id = ?", threadId);
    return row && toAgentThread(row);
  }

  #select(vaultId: string, filter: ThreadFilter) {
    const { status, agentId, includesShared, search, foundIds = [] } = filter;
    const isFound = sql<boolean>`id IN (SELECT value FROM json_each(${JSON.stringify(foundIds)}))`;
    return this.#connection.compose
      .selectFrom("agent_threads")
      .where("vault_id", "in", includesShared ? [vaultId, ""] : [vaultId])
      .$if(Boolean(status), (query) => query.where("status", "=", status))
      .$if(Boolean(agentId), (query) => query.where("creator_agent_id", "=", agentId))
      .$if(Boolean(search), (query) =>
        query.where(({ eb, or }) => or([eb("title", "like", `%${search}%`), isFound])),
      );
  }

  #patchMetadata(threadId: string, patch: MetadataPatch): void {
    const stored = this.#find(threadId)?.metadata;
    if (!stored) return;
    const changes = typeof patch === "function" ? patch(stored) : patch;
    this.#update(threadId, "metadata", JSON.stringify({ ...stored, ...changes }));
  }

  #forgetName({ id, title, createdAt, metadata }: AgentThread): void {
    const name = nameNewThread(new Date(createdAt));
    if (!metadata.isNamed && title !== name) this.#update(id, "title", name);
  }

  #deleteRow(threadId: string): void {
    this.#deleteContent(threadId);
    this.#connection.run("DELETE FROM agent_threads WHERE id = ?", threadId);
  }

  #deleteContent(threadId: string): void {
    for (const table of CONTENT_TABLES) {
      this.#connection.run(`DELETE FROM ${table} WHERE thread_id = ?`, threadId);
    }
  }

  #insert({ agentId, vaultId, title = "", metadata = {} }: NewThread): AgentThread {
    const now = new Date().toISOString();
    const thread: AgentThread = {
      id: randomUUID(),
      creatorAgentId: agentId,
      vaultId,
      title,
      status: "active",
      scopeLock: null,
      createdAt: now,
      updatedAt: now,
      metadata,
    };
    this.#insertRow(toAgentThreadRow(thread));
    return thread;
  }

  #insertRow(row: AgentThreadRow): void {
    this.#connection.run(this.#connection.compose.insertInto("agent_threads").values(row));
  }

  #update(threadId: string, column: "title" | "status" | "metadata", value: string): void {
    this.#connection.run(
      `UPDATE agent_threads SET ${column} = ?, updated_at = ? WHERE id = ?`,
      value,
      new Date().toISOString(),
      threadId,
    );
  }
}

function hasMessages(connection: QueryConnection, threadId: string): boolean {
  return connection.get("SELECT 1 FROM agent_messages WHERE thread_id = ?", threadId) !== undefined;
}
