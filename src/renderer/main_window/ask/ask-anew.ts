import type { AgentThreadSummary } from "../../../../shared/agent/agent-threads.ts";
import type { MessageAttachment } from "../../../../shared/agent/message-attachment.ts";
import { AgentIpcChannel } from "../../../../shared/channels/agent.ts";
import { ask } from "../bridge/ask.ts";
import { goTo } from "../routing/route.ts";
import { unlockSecrets } from "../settings/tokens/unlock-secrets.ts";
import { attachAgain } from "./attach-again.ts";
import { moveDraft } from "./composer/draft.ts";
import { sendMessage } from "./send-message.ts";

export interface KeptQuestion {
  readonly threadId: string;
  readonly messageId: string;
  /** As it was, or changed. */
  readonly text: string;
  readonly attachments?: readonly MessageAttachment[] | undefined;
}

/** Goes on from before a question. What was said from there on stays in the former conversation, in the archive. */
export async function askAnew({ threadId, messageId, text, attachments }: KeptQuestion): Promise<void> {
  const former = await ask<AgentThreadSummary | null>(AgentIpcChannel.GET_THREAD, { threadId });
  const { providerId, modelId } = readModel(former?.model);
  const isOutside = providerId !== undefined && !providerId.startsWith("local-");
  if (isOutside && !(await unlockSecrets())) return;
  // Before the branch is made: the files lie with the former conversation.
  const attachmentRefs = await attachAgain(attachments);
  const branch = await ask<AgentThreadSummary>(AgentIpcChannel.BRANCH_THREAD, { threadId, messageId });
  await sendMessage({
    ...{ threadId: branch.id, prompt: text },
    ...(modelId && { modelId }),
    ...(providerId && { providerId }),
    ...(attachmentRefs.length > 0 && { attachmentRefs }),
  });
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
