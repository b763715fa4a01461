import { AgentEventType } from "../../../../../../shared/agent/agent-event-type.ts";
import { filledTextOf } from "../../../../../../shared/values.ts";
import { prepareRunModel } from "../../runs/prepare-run-model.ts";
import { nameRunModel, type ResolvedRunModel } from "../../runs/resolve-run-model.ts";
import type { ChatRunnerParts } from "./chat-runner-parts.ts";
import type { StartedChat } from "./started-chat.ts";

/**
 * Has the model ready that answers in a conversation. Before it learns anything, the conversation keeps it: from then on,
 * it answers there on every road until a person chooses another.
 */
export async function prepareModelOfConversation(
  { registry, threads, publisher }: Pick<ChatRunnerParts, "registry" | "threads" | "publisher">,
  { agent, input, signal }: Pick<StartedChat, "agent" | "input" | "signal">,
): Promise<ResolvedRunModel> {
  const { threadId, providerId } = input;
  const kept = filledTextOf((await threads.getThreadMetadata(threadId))?._model);
  const modelId = input.modelId || kept;
  const model = await prepareRunModel(registry, agent, { modelId, providerId }, signal);
  if (!kept) {
    // Somebody may have chosen one meanwhile.
    await threads.updateThreadMetadata(threadId, ({ _model = nameRunModel(model) }) => ({ _model }));
    publisher.publish(AgentEventType.THREAD_UPDATED, { threadId });
  }
  return model;
}
