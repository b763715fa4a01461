import { AgentEventType } from "../../../../../../shared/agent/agent-event-type.ts";
import { filledTextOf } from "../../../../../../shared/values.ts";
import { prepareRunModel, type WantedModel } from "../../runs/prepare-run-model.ts";
import { nameRunModel, type ResolvedRunModel } from "../../runs/resolve-run-model.ts";
import type { ChatRunnerParts } from "./chat-runner-parts.ts";
import type { StartedChat } from "./started-chat.ts";

/**
 * Has the model ready that answers in a conversation. Before it learns anything, the conversation keeps it: from then on,
 * it answers there on every road until a person chooses another.
 */
export async function prepareModelOfConversation(
  parts: Pick<ChatRunnerParts, "registry" | "threads" | "publisher" | "stores">,
  { agent, input, signal }: Pick<StartedChat, "agent" | "input" | "signal">,
): Promise<ResolvedRunModel> {
  const { registry, threads, publisher } = parts;
  const { threadId, providerId } = input;
  const { _model, parentThreadId } = (await threads.getThreadMetadata(threadId)) ?? {};
  const kept = filledTextOf(_model);
  const modelId = input.modelId || kept;
  const isChosen = Boolean(modelId || providerId);
  const found = await prepareRunModel(registry, agent, { modelId, providerId }, signal);
  const isSafe = isChosen || found.modelInfo?.local;
  const former = isSafe ? undefined : await findFormerHere(parts, [threadId, filledTextOf(parentThreadId)]);
  const model = former ? await prepareRunModel(registry, agent, former, signal) : found;
  if (!kept) {
    // Somebody may have chosen one meanwhile.
    await threads.updateThreadMetadata(threadId, ({ _model = nameRunModel(model) }) => ({ _model }));
    publisher.publish(AgentEventType.THREAD_UPDATED, { threadId });
  }
  return model;
}

/**
 * Earlier versions kept no model. Where one on this computer has answered last, no service takes its place, nor where a
 * question of that conversation is asked again.
 */
async function findFormerHere(
  { stores }: Pick<ChatRunnerParts, "stores">,
  threadIds: readonly (string | undefined)[],
): Promise<WantedModel | undefined> {
  for (const threadId of threadIds) {
    const last = threadId && (await stores.stepJournalStore.findLastModel(threadId));
    if (last)
      return last.provider.startsWith("local-")
        ? { modelId: last.model, providerId: last.provider }
        : undefined;
  }
  return undefined;
}
