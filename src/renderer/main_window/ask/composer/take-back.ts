import { liveAnswers } from "../live/follow-answers.ts";
import type { LiveAnswer } from "../live/live-answers.ts";
import { stopNow } from "../stop-now.ts";
import { attach, changeDraft, draftOf } from "./draft.ts";
import { returnToWriting } from "./use-field-focus.ts";
import { takeWaiting } from "./waiting-attachments.ts";

/** Puts a message that hasn't had its turn yet back into the field, with all that went with it. */
export async function takeBack({ executionId, threadId, prompt }: LiveAnswer): Promise<void> {
  const attachments = takeWaiting(executionId);
  if (!(await stopNow(executionId))) return;
  liveAnswers.forget(executionId);
  changeDraft(threadId, { text: [prompt, draftOf(threadId).value.text].filter(Boolean).join("\n\n") });
  attach(threadId, attachments);
  returnToWriting(threadId);
}

/** Ends an answer. What waits for another conversation is kept nowhere yet, so that its question would be lost. */
export function stopOrTakeBack(executionId: string): void {
  const answer = liveAnswers.store.value.get(executionId);
  if (answer?.state === "waiting" && answer.waitsFor) void takeBack(answer);
  else void stopNow(executionId);
}
