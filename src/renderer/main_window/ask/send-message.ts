import type { SuccessResult } from "../../../../shared/agent/agent-requests.ts";
import { toMessageAttachment } from "../../../../shared/agent/message-attachment.ts";
import type { StreamChatRequest, StreamChatResult } from "../../../../shared/agent/stream-chat.ts";
import { AgentIpcChannel } from "../../../../shared/channels/agent.ts";
import { ExternalAgentIpcChannel } from "../../../../shared/channels/external-agent.ts";
import { ask, askForOutcome } from "../bridge/ask.ts";
import { liveAnswers } from "./live/follow-answers.ts";

/** Has the assistant answer. Without a thread, the message begins one. The conversation shows it at once. */
export async function sendMessage(request: StreamChatRequest): Promise<StreamChatResult> {
  const result = await ask(AgentIpcChannel.STREAM_CHAT, request);
  const { prompt, attachmentRefs } = request;
  liveAnswers.begin({ ...result, prompt, attachments: attachmentRefs?.map(toMessageAttachment) });
  return result;
}

/** Ends an answer that is written or waits for its turn. What was written stays. */
export async function stopAnswer(executionId: string): Promise<SuccessResult> {
  const runId = liveAnswers.store.value.get(executionId)?.outside?.runId;
  const result = runId ? await stopOutside(runId) : await stopExecution(executionId);
  // Its run may take a while to tell so itself.
  if (result.success) liveAnswers.end(executionId, "stopped");
  return result;
}

const stopExecution = (executionId: string) =>
  askForOutcome(AgentIpcChannel.CANCEL_EXECUTION, { executionId });

async function stopOutside(runId: string): Promise<SuccessResult> {
  const { cancelled } = await ask(ExternalAgentIpcChannel.CANCEL_TURN, { runId });
  return { success: cancelled };
}
