import type { MessageAttachment } from "../../../../shared/agent/message-attachment.ts";
import { AgentIpcChannel } from "../../../../shared/channels/agent.ts";
import { OLLAMA_CLOUD } from "../../../../shared/models/model-info.ts";
import { ask } from "../bridge/ask.ts";
import { readOutsideModel } from "../models/model-id.ts";
import { goTo } from "../routing/route.ts";
import { unlockSecrets } from "../settings/tokens/unlock-secrets.ts";
import { attachAgain } from "./attach-again.ts";
import { moveDraft } from "./composer/draft.ts";
import { keepWhileWaiting } from "./composer/waiting-drafts.ts";
import { sendMessage } from "./send-message.ts";
import { allowOutside, sendOutside } from "./send-outside.ts";
import { undoBranch } from "./undo-branch.ts";

export interface KeptQuestion {
  readonly threadId: string;
  readonly messageId: string;
  readonly text: string;
  readonly attachments?: readonly MessageAttachment[] | undefined;
}

/**
 * Goes on from before a question, which may be changed. What was said from there on stays in the former conversation, in the
 * archive.
 */
export async function askAnew(
  { threadId, messageId, text, attachments }: KeptQuestion,
  changedText = text,
): Promise<void> {
  const former = await ask(AgentIpcChannel.GET_THREAD, { threadId });
  const outsideModel = readOutsideModel(former?.model);
  // Its provider stands before its name.
  const providerId = outsideModel ? undefined : /^[^/]+(?=\/)/.exec(former?.model ?? "")?.[0];
  const needsKey =
    providerId !== undefined && !providerId.startsWith("local-") && providerId !== OLLAMA_CLOUD;
  if (needsKey && !(await unlockSecrets())) return;
  const outside = outsideModel && (await allowOutside(outsideModel));
  if (outsideModel && !outside) return;
  // Before the branch is made: the files lie with the former conversation.
  const attachmentRefs = await attachAgain(attachments);
  const { id, messageCount } = await ask(AgentIpcChannel.BRANCH_THREAD, { threadId, messageId });
  const branch = { id, messageCount, formerId: threadId, formerStatus: former?.status ?? "active" };
  const question = {
    threadId: id,
    prompt: changedText,
    ...(attachmentRefs.length > 0 && { attachmentRefs }),
  };
  try {
    const { executionId } = await (outside ? sendOutside(outside, question) : sendMessage(question));
    // The former conversation has all else.
    const draft = { text: changedText === text ? "" : changedText, attachments: [] };
    keepWhileWaiting(executionId, { draft, branch });
  } catch (error) {
    await undoBranch(branch);
    throw error;
  }
  // What somebody is writing there goes on here.
  moveDraft(threadId, id);
  goTo(`/ask/${id}`, {}, { replace: true });
}
