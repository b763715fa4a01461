import { unfinishedAnswerIdOf } from "../../../../../../shared/agent/turn-message-ids.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { writeWithoutStalling } from "../../../../database/write-without-stalling.ts";
import type { EngineStores } from "../engine-stores.ts";

export interface Attempt {
  readonly threadId: string;
  readonly executionId: string;
  /** For another attempt that has no words of its own. */
  readonly keepsWords?: boolean;
}

/** Removes what the conversation shows of an earlier attempt, whose place another one takes. Its journal stays. */
export async function forgetAttempt(
  { connection }: Pick<EngineStores, "connection">,
  attempt: Attempt,
): Promise<void> {
  await writeWithoutStalling(() => connection, deleteAttempt(attempt));
}

/** The same for who writes something else in the same step. */
export const deleteAttempt =
  ({ threadId, executionId, keepsWords = false }: Attempt) =>
  (connection: QueryConnection): void => {
    const parts = "DELETE FROM agent_message_parts WHERE thread_id = ? AND execution_id = ?";
    connection.run(parts, threadId, executionId);
    if (!keepsWords) {
      connection.run("DELETE FROM agent_messages WHERE id = ?", unfinishedAnswerIdOf(executionId));
    }
  };
