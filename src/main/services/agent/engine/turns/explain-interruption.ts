/*
 * Closes an interrupted run with a final assistant message: the words it had already written,
 * followed by an explanation of what it had begun. The order matters: read the remains of the
 * attempt, replace them in the store, write the parts again, and only then publish. No failure is
 * caught here, so one that occurs on the way reaches the caller and the event isn't sent.
 */
import { AgentEventType } from "../../../../../../shared/agent/agent-event-type.ts";
import { answerIdOf, unfinishedAnswerIdOf } from "../../../../../../shared/agent/turn-message-ids.ts";
import type { AgentJob } from "../../jobs/agent-job.ts";
import { messageContentToText } from "../../memory/history/summaries/message-content-to-text.ts";
import { readChatJobInput } from "../chat/chat-job-input.ts";
import type { EnginePublisher } from "../engine-publisher.ts";
import type { EngineStores } from "../engine-stores.ts";
import { listBegunChanges } from "../steps/explain-stop.ts";
import { deleteAttempt } from "./forget-attempt.ts";

export interface ExplanationParts {
  readonly stores: EngineStores;
  readonly publisher: Pick<EnginePublisher, "publish">;
}

/**
 * Answers a message whose run was interrupted after it had begun to change something: with what it had begun, so that
 * neither the user nor the model that goes on has it done twice.
 */
export async function explainInterruption(
  { stores, publisher }: ExplanationParts,
  job: Pick<AgentJob, "id" | "input">,
  actionNames: readonly string[],
): Promise<void> {
  const { id: executionId } = job;
  const { threadId, agentId } = readChatJobInput(job);
  // An action that was begun several times is named to the listing once.
  const begun = listBegunChanges([...new Set(actionNames)]);
  const explanation = `I was interrupted while I was answering. ${begun}\n\nI haven’t begun anew, so that nothing is done twice. Ask me to go on, and I’ll look at what is done first.`;
  const { messageStore, messagePartsStore } = stores;
  // Both reads must come before the append below: the deletion that goes with it removes this
  // unfinished message and these parts.
  const beginning = await messageStore.getMessage(threadId, unfinishedAnswerIdOf(executionId));
  const parts = await messagePartsStore.getOrderedParts(threadId, [executionId]);
  // Without a beginning, or with an empty one, the explanation stands alone and no blank lines
  // precede it.
  const content = [beginning && messageContentToText(beginning.content), explanation]
    .filter(Boolean)
    .join("\n\n");
  const answer = { id: answerIdOf(executionId), role: "assistant", content, executionId } as const;
  const place = { stepIndex: 0, tokenCount: null, createdAt: new Date().toISOString() };
  await messageStore.append(threadId, [{ ...answer, ...place }], deleteAttempt({ threadId, executionId }));
  // Where no parts were kept, none are written, and the explanation is in the message only.
  const last = parts.at(-1);
  if (last) {
    // Follows the last part: after seq 7 it gets 8. The earlier parts are written along with it,
    // since they have just been deleted.
    const ending = { kind: "text", partId: "interruption", executionId, seq: last.seq + 1 } as const;
    await messagePartsStore.writeParts(threadId, [...parts, { ...ending, text: explanation }]);
  }
  const news = { executionId, content, finalText: content };
  publisher.publish(AgentEventType.STREAM_COMPLETE, news, agentId);
}
