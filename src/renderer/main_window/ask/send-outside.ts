/*
 * Has an assistant outside the app answer a question, in two steps. allowOutside looks the
 * assistant up and seeks the user's agreement to it; sendOutside takes the result, finds or
 * creates the thread, records the agreement, starts the turn and hands it to liveAnswers. The
 * agreement is sought before a thread is created, but recorded only after, because the record
 * carries the thread's id. A thread created just for this message is deleted again when a later
 * step throws.
 */
import { toMessageAttachment } from "../../../../shared/agent/message-attachment.ts";
import type { StreamChatRequest, StreamChatResult } from "../../../../shared/agent/stream-chat.ts";
import { titleFromPrompt } from "../../../../shared/agent/title-from-prompt.ts";
import { AgentIpcChannel } from "../../../../shared/channels/agent.ts";
import { ExternalAgentIpcChannel } from "../../../../shared/channels/external-agent.ts";
import { CONSENT_VERSIONS } from "../../../../shared/external-agent/consent-versions.ts";
import type { ExternalTurnStartRequest } from "../../../../shared/external-agent/external-agent-requests.ts";
import type { ProviderKind } from "../../../../shared/external-agent/provider-instance.ts";
import { ask } from "../bridge/ask.ts";
import type { OutsideModel } from "../models/model-id.ts";
import { type Agreement, recordAgreement, seekAgreement } from "../outside-assistants/agreement.ts";
import { assistantsQuery } from "../outside-assistants/use-outside-assistants.ts";
import { accountQuery } from "../queries/account.ts";
import { queryClient } from "../queries/query-client.ts";
import { activeVaultQuery } from "../queries/vaults.ts";
import { liveAnswers } from "./live/follow-answers.ts";
import type { NewAnswer } from "./live/live-answers.ts";

/** An assistant outside that may have what it needs for an answer. */
export interface AllowedAssistant extends OutsideModel {
  readonly vaultId: string;
  readonly providerKind: ProviderKind;
  /**
   * Carried along from allowOutside, so that sendOutside can record it once the thread's id is
   * known.
   */
  readonly agreement: Agreement;
}

/** Nothing when the user doesn't agree to what the assistant would get. */
export async function allowOutside(
  outsideModel: OutsideModel,
  threadId?: string,
): Promise<AllowedAssistant | undefined> {
  // What the cache holds is used as it is, and only an empty cache leads to a request. Unlike a
  // hook, this also works outside a component.
  const assistants = await queryClient.ensureQueryData(assistantsQuery);
  const instance = assistants.find(({ id }) => id === outsideModel.instanceId);
  const { vault } = await queryClient.ensureQueryData(activeVaultQuery);
  // An assistant removed since it was chosen and a missing vault both end here, before the user is
  // asked to agree to anything.
  if (!instance || !vault) throw new Error("This assistant is not set up any more. Choose another one.");
  const { user } = await queryClient.ensureQueryData(accountQuery);
  const agreement = await seekAgreement(instance, { userId: user.id, vaultId: vault.id, threadId });
  const { providerKind } = instance;
  // A missing agreement is passed on as it is, so the caller gets nothing rather than an assistant
  // without one.
  return agreement && { ...outsideModel, vaultId: vault.id, providerKind, agreement };
}

/** Has an assistant outside answer. Without a thread, the message begins a conversation. */
export async function sendOutside(
  { agreement, instanceId, model, providerKind, vaultId }: AllowedAssistant,
  request: StreamChatRequest,
): Promise<StreamChatResult> {
  const { prompt: message, scopeParams, attachmentRefs } = request;
  const threadId = request.threadId ?? (await beginConversation(vaultId, request));
  try {
    // Comes before the turn, so that the message isn't sent when the agreement can't be recorded.
    await recordAgreement(agreement, { externalRuntimeInstanceId: instanceId, vaultId, threadId });
    const turn = {
      instanceId,
      vaultId,
      threadId,
      message,
      consentVersion: CONSENT_VERSIONS.data_egress,
      model,
      scopeParams,
      attachmentRefs,
    };
    // Handed over as a function, not as a running promise, so that beginAs decides when the turn
    // starts.
    return await liveAnswers.beginAs(() => startTurn(turn, providerKind));
  } catch (error) {
    // One in which nothing could be said doesn't stay.
    if (!request.threadId) await ask(AgentIpcChannel.DELETE_THREADS, { threadIds: [threadId] });
    // Thrown on after the thread is gone, so that the caller still learns why no answer began.
    throw error;
  }
}

async function beginConversation(
  vaultId: string,
  { prompt, agentId }: Pick<StreamChatRequest, "prompt" | "agentId">,
): Promise<string> {
  return (
    await ask(AgentIpcChannel.CREATE_THREAD, {
      vaultId,
      title: titleFromPrompt(prompt),
      ...(agentId && { agentId }),
    })
  ).id;
}

/**
 * Joins what was asked with the ids that come back, into the form that liveAnswers follows. The
 * reply's taskId becomes outside.runId.
 */
async function startTurn(turn: ExternalTurnStartRequest, providerKind: ProviderKind): Promise<NewAnswer> {
  const { threadId, message: prompt, attachmentRefs } = turn;
  const channel = ExternalAgentIpcChannel.START_TURN;
  const { executionId, taskId: runId } = await ask(channel, turn);
  const attachments = attachmentRefs?.map(toMessageAttachment);
  return { executionId, threadId, prompt, attachments, outside: { runId, providerKind } };
}
