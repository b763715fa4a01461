import { questionIdOf } from "../../../../../../shared/agent/turn-message-ids.ts";
import type { MessagePosition } from "../../memory/history/message-position.ts";
import type { MessageStore } from "../../memory/messages/message-store.ts";

export interface Question {
  readonly executionId: string;
  readonly threadId: string;
  readonly prompt: string;
  /** In epoch milliseconds. */
  readonly askedAt: number;
}

/** Gives the place that the question has in its conversation: one that is written again keeps the first. */
export async function writeQuestion(
  messageStore: MessageStore,
  { executionId, threadId, prompt, askedAt }: Question,
): Promise<MessagePosition> {
  const id = questionIdOf(executionId);
  const createdAt = new Date(askedAt).toISOString();
  const question = { id, role: "user", content: prompt, stepIndex: 0, tokenCount: null, createdAt } as const;
  await messageStore.append(threadId, [question]);
  const written = await messageStore.getMessage(threadId, id);
  return { id, createdAt: written?.createdAt ?? createdAt };
}
