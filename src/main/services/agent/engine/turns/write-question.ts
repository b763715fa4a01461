import { questionIdOf } from "../../../../../../shared/agent/turn-message-ids.ts";
import type { MessagePosition } from "../../memory/history/message-position.ts";
import type { AgentMessage } from "../../memory/messages/agent-message.ts";
import type { MessageStore } from "../../memory/messages/message-store.ts";

export interface Question extends Pick<AgentMessage, "attachments"> {
  readonly executionId: string;
  readonly threadId: string;
  readonly prompt: string;
  /** In epoch milliseconds. Without it, the question is asked just now. */
  readonly askedAt?: number;
}

/**
 * Gives the place that the question has in its conversation. One that is written again keeps the first. After a clock that was
 * ahead, it still comes behind what was said by then.
 */
export async function writeQuestion(
  messageStore: MessageStore,
  { executionId, threadId, prompt, askedAt, attachments }: Question,
): Promise<MessagePosition> {
  const id = questionIdOf(executionId);
  const [latest] = await messageStore.getMessages(threadId, { limit: 1 });
  const latestAt = latest ? Date.parse(latest.createdAt) : 0;
  const now = Date.now();
  // An answer can have the time at which the next question comes.
  const createdAt = new Date(latestAt < now ? (askedAt ?? now) : latestAt + 1).toISOString();
  const question = { id, role: "user", content: prompt, stepIndex: 0, tokenCount: null, createdAt } as const;
  const turn = { executionId, ...(attachments && { attachments }) };
  await messageStore.append(threadId, [{ ...question, ...turn }]);
  const written = await messageStore.getMessage(threadId, id);
  return { id, createdAt: written?.createdAt ?? createdAt };
}
