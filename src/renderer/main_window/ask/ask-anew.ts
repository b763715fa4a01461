import type { MessageAttachment } from "../../../../shared/agent/message-attachment.ts";
import { AgentIpcChannel } from "../../../../shared/channels/agent.ts";
import { OLLAMA_CLOUD } from "../../../../shared/models/model-info.ts";
import { ask } from "../bridge/ask.ts";
import { readOutsideModel } from "../models/model-id.ts";
import { goTo } from "../routing/route.ts";
import { unlockSecrets } from "../settings/tokens/unlock-secrets.ts";
import { attachAgain } from "./attach-again.ts";
import { moveDraft } from "./composer/draft.ts";
import { sendMessage } from "./send-message.ts";
import { allowOutside, sendOutside } from "./send-outside.ts";

export interface KeptQuestion {
  readonly threadId: string;
  readonly messageId: string;
  /** As it was, or changed. */
  readonly text: string;
  readonly attachments?: readonly MessageAttachment[] | undefined;
}

/** Goes on from before a question. What was said from there on stays in the former conversation, in the archive. */
export async function askAnew({ threadId, messageId, text, attachments }: KeptQuestion): Promise<void> {
  const former = await ask(AgentIpcChannel.GET_THREAD, { threadId });
  const outsideModel = readOutsideModel(former?.model);
  const { providerId, modelId } = outsideModel ? {} : readModel(former?.model);
  const needsKey =
    providerId !== undefined && !providerId.startsWith("local-") && providerId !== OLLAMA_CLOUD;
  if (needsKey && !(await unlockSecrets())) return;
  const outside = outsideModel && (await allowOutside(outsideModel));
  if (outsideModel && !outside) return;
  // Before the branch is made: the files lie with the former conversation.
  const attachmentRefs = await attachAgain(attachments);
  const branch = await ask(AgentIpcChannel.BRANCH_THREAD, { threadId, messageId });
  const question = {
    threadId: branch.id,
    prompt: text,
    ...(attachmentRefs.length > 0 && { attachmentRefs }),
  };
  if (outside) await sendOutside(outside, question);
  else await sendMessage({ ...question, ...(modelId && { modelId }), ...(providerId && { providerId }) });
  // What somebody is writing there goes on here.
  moveDraft(threadId, branch.id);
  goTo(`/ask/${branch.id}`, {}, { replace: true });
}

/** "openai/gpt-5.5", or a model that names no provider. */
function readModel(model: string | undefined): { readonly providerId?: string; readonly modelId?: string } {
  if (!model) return {};
  const [, providerId, modelId] = /^([^/]+)\/(.+)$/s.exec(model) ?? [];
  return providerId && modelId ? { providerId, modelId } : { modelId: model };
}
