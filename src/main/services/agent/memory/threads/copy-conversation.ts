/*
 * Copies the start of one conversation into another, up to but without a given message. Messages
 * go first and yield a map from old to new ids. Their parts follow under new run ids, and last
 * come the finished summaries, whose covered range is rewritten through that map. The caller
 * inserts the target conversation beforehand.
 */
import { randomUUID } from "node:crypto";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { moveCoveredRange } from "../history/checkpoints/covered-range.ts";
import { type SummaryCheckpointRow, toSummaryCheckpoint } from "../history/checkpoints/summary-checkpoint.ts";
import type { MessagePosition } from "../history/message-position.ts";

interface ConversationCopy {
  readonly from: string;
  readonly to: string;
  /** The first message that is left out. */
  readonly end: MessagePosition;
}

interface CopiedMessage {
  readonly id: string;
  readonly executionId: string | null;
}

/**
 * Compares time and id as a pair, so that of several messages with the time of the end only those
 * with a smaller id are taken.
 */
const COPIED_MESSAGES = `
  SELECT id, execution_id AS executionId FROM agent_messages
  WHERE thread_id = ? AND (created_at, id) < (?, ?) ORDER BY created_at, id`;

const COPY_MESSAGES = `
  INSERT INTO agent_messages
    (id, thread_id, role, content, step_index, token_count, created_at, execution_id, ir, prompt_projection,
     attachments)
  SELECT copy.value ->> 'newId', @to, role, content, step_index, token_count, created_at,
    copy.value ->> 'newExecutionId', ir, prompt_projection, attachments
  FROM json_each(@copies) AS copy CROSS JOIN agent_messages AS message ON message.id = copy.value ->> 'id'`;

/**
 * Swaps the run id at the start of each part id: for a run named "run 1", five characters long,
 * everything from the sixth on is kept behind the new run id.
 */
const COPY_PARTS = `
  INSERT INTO agent_message_parts (id, thread_id, execution_id, seq, kind, tool_call_id, payload, created_at)
  SELECT copy.value || substr(part.id, length(copy.key) + 1), @to, copy.value, seq, kind, tool_call_id, payload,
    created_at
  FROM json_each(@executions) AS copy CROSS JOIN agent_message_parts AS part
    ON part.thread_id = @from AND part.execution_id = copy.key`;

const COPIED_SUMMARIES = `
  SELECT * FROM agent_thread_summary_checkpoints
  WHERE thread_id = ? AND status = 'ready' AND (covered_end_created_at, covered_end_message_id) < (?, ?)`;

/** Copies what was said, with what each answer consists of and the summaries so far. Belongs in a transaction. */
export function copyConversation(connection: QueryConnection, copy: ConversationCopy): void {
  const newIds = copyMessages(connection, copy);
  const { from, to, end } = copy;
  for (const row of connection.all<SummaryCheckpointRow>(COPIED_SUMMARIES, from, end.createdAt, end.id)) {
    const startMessageId = newIds.get(row.covered_start_message_id);
    const endMessageId = newIds.get(row.covered_end_message_id);
    // A summary whose first or last message was not copied has nothing to point to, so it is left
    // behind.
    if (!startMessageId || !endMessageId) continue;
    const range = moveCoveredRange(toSummaryCheckpoint(row), { threadId: to, startMessageId, endMessageId });
    const summary: SummaryCheckpointRow = {
      ...row,
      id: randomUUID(),
      thread_id: to,
      covered_start_message_id: startMessageId,
      covered_end_message_id: endMessageId,
      range_hash: range.rangeHash,
    };
    connection.run(connection.compose.insertInto("agent_thread_summary_checkpoints").values(summary));
  }
}

/** Gives the new ids by the old ones. */
function copyMessages(connection: QueryConnection, { from, to, end }: ConversationCopy): Map<string, string> {
  const messages = connection.all<CopiedMessage>(COPIED_MESSAGES, from, end.createdAt, end.id);
  // A run with several messages draws several ids, of which the map keeps the last, so its
  // messages still share one run in the copy.
  const executions = new Map(
    messages.flatMap(({ executionId }) => (executionId === null ? [] : [[executionId, randomUUID()]])),
  );
  // Messages of the same time are ordered by their ids.
  const orderedIds = messages.map(() => randomUUID()).sort();
  // The first message gets the smallest id, the second the next, so that sorting by time and id
  // gives the same sequence in the copy.
  const newIds = new Map(messages.map(({ id }, index) => [id, orderedIds[index]!]));
  const copies = messages.map(({ id, executionId }) => ({
    id,
    newId: newIds.get(id),
    newExecutionId: executions.get(executionId ?? "") ?? null,
  }));
  connection.run(COPY_MESSAGES, { to, copies: JSON.stringify(copies) });
  connection.run(COPY_PARTS, { from, to, executions: JSON.stringify(Object.fromEntries(executions)) });
  return newIds;
}
