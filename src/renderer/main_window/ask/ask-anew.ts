import type { AgentThreadSummary } from "../../../../shared/agent/agent-threads.ts";
import { AgentIpcChannel } from "../../../../shared/channels/agent.ts";
import { ask } from "../bridge/ask.ts";
import { goTo } from "../routing/route.ts";
import { unlockSecrets } from "../settings/tokens/unlock-secrets.ts";
import { moveDraft } from "./composer/draft.ts";
import { sendMessage } from "./send-message.ts";

interface Question {
  readonly threadId: string;
  readonly messageId: string;
  /** As it was, or changed. */
  readonly text: string;
}

/** Goes on from before a question. What was said from there on stays in the former conversation, in the archive. */
export async function askAnew({ threadId, messageId, text }: Question): Promise<void> {
  const former = await ask<AgentThreadSummary | null>(AgentIpcChannel.GET_THREAD, { threadId });
  const { providerId, modelId } = readModel(former?.model);
  const isOutside = providerId !== undefined && !providerId.startsWith("local-");
  if (isOutside && !(await unlockSecrets())) return;
  const branch = await ask<AgentThreadSummary>(AgentIpcChannel.BRANCH_THREAD, { threadId, messageId });
  await sendMessage({
    ...{ threadId: branch.id, prompt: text },
    ...(modelId && { modelId }),
    ...(providerId && { providerId }),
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
