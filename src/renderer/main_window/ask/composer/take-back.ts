import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { ask } from "../../bridge/ask.ts";
import { writeLog } from "../../bridge/write-log.ts";
import { deleteConversations } from "../conversations/change-conversation.ts";
import { liveAnswers, readOpenAnswers } from "../live/follow-answers.ts";
import type { LiveAnswer } from "../live/live-answers.ts";
import { stopNow } from "../stop-now.ts";
import { undoBranch } from "../undo-branch.ts";
import { attach, changeDraft, draftOf, hasContent } from "./draft.ts";
import { returnToWriting } from "./use-field-focus.ts";
import { type SentDraft, takeWaiting } from "./waiting-drafts.ts";

/** Puts a message that hasn't had its turn yet back into the field, with all that went with it. */
export async function takeBack({ executionId, threadId, prompt }: LiveAnswer): Promise<void> {
  const sent = takeWaiting(executionId);
  if (!(await stopNow(executionId))) return;
  liveAnswers.forget(executionId);
  if (sent && (await takeBackBeginning(threadId, sent))) return;
  if (sent?.branch && !isAwaited(threadId) && (await undoBranch(sent.branch))) {
    writeAgain(sent.branch.formerId, sent.draft.text);
    return;
  }
  writeAgain(threadId, prompt);
  attach(threadId, sent?.draft.attachments ?? []);
  returnToWriting(threadId);
}

/** Ends an answer. What waits for another conversation is kept nowhere yet, so that its question would be lost. */
export async function stopOrTakeBack(executionId: string): Promise<void> {
  const find = () => liveAnswers.store.value.get(executionId);
  // Whether it has its turn is told a moment later.
  if (find()?.state === "waiting") await readOpenAnswers();
  const answer = find();
  if (answer?.state === "waiting" && answer.waitsFor) await takeBack(answer);
  else await stopNow(executionId);
}

/** A conversation in which nothing was said goes, unless there is more to keep. */
async function takeBackBeginning(threadId: string, { draft, begunAt }: SentDraft): Promise<boolean> {
  if (begunAt === undefined || isAwaited(threadId) || hasContent(threadId) || hasContent(begunAt))
    return false;
  try {
    const thread = await ask(AgentIpcChannel.GET_THREAD, { threadId });
    if (thread?.messageCount !== 0) return false;
    await deleteConversations([threadId]);
  } catch (error) {
    writeLog("warn", "A conversation in which nothing was said could not be deleted", { error });
    return false;
  }
  draftOf(begunAt).set(draft);
  return true;
}

const isAwaited = (threadId: string): boolean =>
  [...liveAnswers.store.value.values()].some((answer) => answer.threadId === threadId);

const writeAgain = (key: string, text: string): void =>
  changeDraft(key, { text: [text, draftOf(key).value.text].filter(Boolean).join("\n\n") });
