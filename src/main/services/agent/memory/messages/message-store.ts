import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { writeWithoutStalling } from "../../../../database/write-without-stalling.ts";
import type { AgentMessage, MessageSurface } from "./agent-message.ts";
import { type AgentMessageRow, toAgentMessage, toAgentMessageRow } from "./agent-message-row.ts";

export interface MessagePage {
  /** The newest ones; all of them without a limit. */
  readonly limit?: number;
  /** Only what was said before this message. */
  readonly before?: Pick<AgentMessage, "createdAt" | "id">;
  readonly surface?: MessageSurface;
}

// A message that is written again keeps its place in the conversation, and what went with it.
const WRITE_MESSAGE = `
  INSERT INTO agent_messages
    (id, thread_id, role, content, step_index, token_count, created_at, execution_id, ir, prompt_projection,
     attachments)
  VALUES
    (@id, @thread_id, @role, @content, @step_index, @token_count, @created_at, @execution_id, @ir, @prompt_projection,
     @attachments)
  ON CONFLICT (id) DO UPDATE SET
    content = excluded.content, step_index = excluded.step_index, token_count = excluded.token_count,
    execution_id = excluded.execution_id, ir = excluded.ir, prompt_projection = excluded.prompt_projection,
    attachments = coalesce(excluded.attachments, attachments)
  WHERE thread_id = excluded.thread_id AND role = excluded.role`;

const NO_LIMIT = -1;
/** A conversation can have many thousands, with long texts. */
const MESSAGES_TO_LOOK_THROUGH = 400;

/** Keeps what was said in conversations. */
export class MessageStore {
  readonly #connection: QueryConnection;

  constructor(connection: QueryConnection) {
    this.#connection = connection;
  }

  /**
   * Writes all of them or none. One that is there already is replaced, so that a turn can be written again. What they take
   * the place of goes in the same step, or the application's end could leave both or neither.
   */
  async append(
    threadId: string,
    messages: readonly Omit<AgentMessage, "threadId">[],
    removeFormer?: (connection: QueryConnection) => void,
  ): Promise<void> {
    await writeWithoutStalling(
      () => this.#connection,
      (connection) => {
        removeFormer?.(connection);
        for (const message of messages) {
          const { changes } = connection.run(WRITE_MESSAGE, toAgentMessageRow(threadId, message));
          if (changes === 0) throw new Error(`Message ${message.id} belongs elsewhere`);
        }
      },
    );
  }

  /** The oldest first. The first one of a page is where the page before it ends. */
  async getMessages(
    threadId: string,
    { limit = NO_LIMIT, before, surface }: MessagePage = {},
  ): Promise<AgentMessage[]> {
    const rows = this.#connection.all<AgentMessageRow>(
      `SELECT * FROM agent_messages WHERE thread_id = ? ${before ? "AND (created_at, id) < (?, ?)" : ""}
       ORDER BY created_at DESC, id DESC LIMIT ?`,
      threadId,
      ...(before ? [before.createdAt, before.id] : []),
      limit,
    );
    return rows.map((row) => toAgentMessage(row, surface)).reverse();
  }

  /** Null where the conversation has no such message. */
  async getMessage(threadId: string, messageId: string): Promise<AgentMessage | null> {
    const sql = "SELECT * FROM agent_messages WHERE thread_id = ? AND id = ?";
    const row = this.#connection.get<AgentMessageRow>(sql, threadId, messageId);
    return row ? toAgentMessage(row) : null;
  }

  /** The ids of the blocks that went with the latest questions, the last ones first. */
  async listAttachedBlocks(
    threadId: string,
    { exceptOf = "", limit }: { readonly exceptOf?: string; readonly limit: number },
  ): Promise<string[]> {
    const rows = this.#connection.all<{ blockId: string }>(
      `WITH latest AS (SELECT id, created_at, attachments FROM agent_messages WHERE thread_id = ?
                       ORDER BY created_at DESC, id DESC LIMIT ?)
       SELECT attached.value ->> 'blockId' AS blockId FROM latest JOIN json_each(latest.attachments) AS attached
       WHERE latest.id <> ? AND blockId IS NOT NULL
       GROUP BY blockId ORDER BY max(created_at) DESC LIMIT ?`,
      threadId,
      MESSAGES_TO_LOOK_THROUGH,
      exceptOf,
      limit,
    );
    return rows.map(({ blockId }) => blockId);
  }

  async getMessageCount(threadId: string, before?: MessagePage["before"]): Promise<number> {
    const row = this.#connection.get<{ count: number }>(
      `SELECT count(*) AS count FROM agent_messages
       WHERE thread_id = ? ${before ? "AND (created_at, id) < (?, ?)" : ""}`,
      threadId,
      ...(before ? [before.createdAt, before.id] : []),
    );
    return row?.count ?? 0;
  }

  /** Conversations without messages are missing. */
  async getMessageCounts(threadIds: readonly string[]): Promise<Map<string, number>> {
    const rows = this.#connection.all<{ id: string; count: number }>(
      `SELECT thread_id AS id, count(*) AS count FROM agent_messages
       WHERE thread_id IN (SELECT value FROM json_each(?)) GROUP BY thread_id`,
      JSON.stringify(threadIds),
    );
    return new Map(rows.map(({ id, count }) => [id, count]));
  }

  /** In whichever conversation. */
  async hasAny(messageIds: readonly string[]): Promise<boolean> {
    const sql = "SELECT 1 FROM agent_messages WHERE id IN (SELECT value FROM json_each(?)) LIMIT 1";
    return this.#connection.get(sql, JSON.stringify(messageIds)) !== undefined;
  }

  async deleteByThread(threadId: string): Promise<void> {
    await writeWithoutStalling(
      () => this.#connection,
      (connection) => connection.run("DELETE FROM agent_messages WHERE thread_id = ?", threadId),
    );
  }
}
