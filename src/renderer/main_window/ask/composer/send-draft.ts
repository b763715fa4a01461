import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import type { StreamChatRequest, StreamChatResult } from "../../../../../shared/agent/stream-chat.ts";
import { titleFromPrompt } from "../../../../../shared/agent/title-from-prompt.ts";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import type { AvailableCatalogModel } from "../../../../../shared/models/model-catalog-curation.ts";
import { ask } from "../../bridge/ask.ts";
import {
  isPaidByToken,
  type OutsideModel,
  providerOf,
  readOutsideModel,
  toModelId,
} from "../../models/model-id.ts";
import { unlockSecrets } from "../../settings/tokens/unlock-secrets.ts";
import { sendMessage } from "../send-message.ts";
import { allowOutside, sendOutside } from "../send-outside.ts";
import { toAttachmentRef } from "./attachment.ts";
import type { Draft } from "./draft.ts";
import { toScopeParams } from "./scope.ts";

interface Sending {
  readonly draft: Draft;
  /** None for a message that begins a conversation. */
  readonly thread: AgentThreadSummary | undefined;
  readonly vaultId: string;
  readonly model: AvailableCatalogModel;
  /** Counts for a message that begins a conversation. */
  readonly agentId: string | undefined;
}

/** Nothing when the user doesn't want the key of the model to be used, or another assistant to have what it needs. */
export async function sendDraft(sending: Sending): Promise<StreamChatResult | undefined> {
  const outsideModel = readOutsideModel(toModelId(sending.model));
  return outsideModel ? sendToOutside(sending, outsideModel) : sendToOurs(sending);
}

async function sendToOurs(sending: Sending): Promise<StreamChatResult | undefined> {
  const { draft, model } = sending;
  if (isPaidByToken(model) && !(await unlockSecrets())) return undefined;
  const request = await toRequest(sending);
  const collection = draft.attachments.find((attachment) => attachment.kind === "collection");
  return collection ? beginWithCollection(request, collection.guid) : sendMessage(request);
}

async function sendToOutside(
  sending: Sending,
  outsideModel: OutsideModel,
): Promise<StreamChatResult | undefined> {
  const allowed = await allowOutside(outsideModel, sending.thread?.id);
  if (!allowed) return undefined;
  const { agentId, ...request } = await toRequest(sending);
  // It answers as the assistant, or as that of the project, and as no other agent.
  const isOfProject = sending.draft.scope?.kind === "project";
  return sendOutside(allowed, { ...request, ...(isOfProject && agentId && { agentId }) });
}

async function toRequest({ draft, thread, vaultId, model, agentId }: Sending): Promise<StreamChatRequest> {
  const { text, attachments, scope } = draft;
  const own = attachments.filter((attachment) => attachment.kind !== "collection");
  const attachmentRefs = await Promise.all(own.map(toAttachmentRef));
  const scopeParams = scope && toScopeParams(scope);
  return {
    prompt: text.trim(),
    vaultId,
    providerId: providerOf(model),
    modelId: model.providerModelId,
    ...(thread ? { threadId: thread.id } : agentId && { agentId }),
    ...(scopeParams && { scopeParams }),
    ...(attachmentRefs.length > 0 && { attachmentRefs }),
  };
}

/** A conversation knows its collection from the beginning. One in which nothing could be said doesn't stay. */
async function beginWithCollection(
  request: StreamChatRequest,
  collectionGuid: string,
): Promise<StreamChatResult> {
  const { vaultId, agentId } = request;
  const { id: threadId } = await ask(AgentIpcChannel.CREATE_THREAD, {
    vaultId,
    title: titleFromPrompt(request.prompt),
    metadata: { collectionGuid },
    ...(agentId && { agentId }),
  });
  try {
    return await sendMessage({ ...request, threadId });
  } catch (error) {
    await ask(AgentIpcChannel.DELETE_THREADS, { threadIds: [threadId] });
    throw error;
  }
}
