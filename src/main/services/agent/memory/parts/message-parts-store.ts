import type { TurnPart } from "../../../../../../shared/agent/turn-parts.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { writeWithoutStalling } from "../../../../database/write-without-stalling.ts";
import { type MessagePartRow, toMessagePartRow, toTurnPart } from "./message-part-row.ts";

// A turn that is written again replaces what it has told before.
const WRITE_PART = `
  INSERT INTO agent_message_parts (id, thread_id, execution_id, seq, kind, tool_call_id, payload, created_at)
  VALUES (@id, @thread_id, @execution_id, @seq, @kind, @tool_call_id, @payload, @created_at)
  ON CONFLICT (id) DO UPDATE SET
    seq = excluded.seq, kind = excluded.kind, tool_call_id = excluded.tool_call_id, payload = excluded.payload
  WHERE thread_id = excluded.thread_id`;

/** Keeps what happened in each turn of a conversation, in order. */
export class MessagePartsStore {
  readonly #connection: QueryConnection;

  constructor(connection: QueryConnection) {
    this.#connection = connection;
  }

  async writeParts(threadId: string, parts: readonly TurnPart[]): Promise<void> {
    if (parts.length === 0) return;
    const now = new Date().toISOString();
    await writeWithoutStalling(
      () => this.#connection,
      (connection) => {
        for (const part of parts) {
          const row = toMessagePartRow(threadId, part, now);
          const { changes } = connection.run(WRITE_PART, row);
          if (changes === 0) throw new Error(`Part ${row.id} belongs elsewhere`);
        }
      },
    );
  }

  /** All executions of a conversation, or only the named ones. They come by their ids, not by their time. */
  async getOrderedParts(threadId: string, executionIds?: readonly string[]): Promise<TurnPart[]> {
    const rows = this.#connection.all<MessagePartRow>(
      `SELECT * FROM agent_message_parts WHERE thread_id = ?
       ${executionIds ? "AND execution_id IN (SELECT value FROM json_each(?))" : ""}
       ORDER BY execution_id, seq`,
      threadId,
      ...(executionIds ? [JSON.stringify(executionIds)] : []),
    );
    return rows.flatMap((row) => toTurnPart(row) ?? []);
  }

  /** False for a conversation from before turns were kept in parts. */
  async hasParts(threadId: string): Promise<boolean> {
    const sql = "SELECT 1 FROM agent_message_parts WHERE thread_id = ? LIMIT 1";
    return this.#connection.get(sql, threadId) !== undefined;
  }

  async deleteForThread(threadId: string): Promise<void> {
    await writeWithoutStalling(
      () => this.#connection,
      (connection) => connection.run("DELETE FROM agent_message_parts WHERE thread_id = ?", threadId),
    );
  }
}
