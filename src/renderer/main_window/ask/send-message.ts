import type { SuccessResult } from "../../../../shared/agent/agent-requests.ts";
import type { StreamChatRequest, StreamChatResult } from "../../../../shared/agent/stream-chat.ts";
import { AgentIpcChannel } from "../../../../shared/channels/agent.ts";
import { ask } from "../bridge/ask.ts";
import { writeLog } from "../bridge/write-log.ts";
import { liveAnswers } from "./live/follow-answers.ts";
import { noteAttached } from "./transcript/attached-names.ts";

const LONGEST_TITLE = 60;

/** Has the assistant answer. Without a thread, the message begins one. The conversation shows it at once. */
export async function sendMessage(request: StreamChatRequest): Promise<StreamChatResult> {
  const result = await ask<StreamChatResult>(AgentIpcChannel.STREAM_CHAT, request);
  liveAnswers.begin({ ...result, prompt: request.prompt });
  noteAttached(result.executionId, request.attachmentRefs);
  if (!request.threadId) void nameAfterQuestion(result.threadId, request.prompt);
  return result;
}

/** Nobody would know a conversation again by its time. */
async function nameAfterQuestion(threadId: string, prompt: string): Promise<void> {
  const words = prompt.trim().replace(/\s+/g, " ");
  if (!words) return;
  const title = words.length > LONGEST_TITLE ? `${words.slice(0, LONGEST_TITLE)}…` : words;
  try {
    await ask(AgentIpcChannel.UPDATE_THREAD, { threadId, title });
  } catch (error) {
    writeLog("warn", "A conversation could not be named after its question", { error });
  }
}

/** Ends an answer that is written or waits for its turn. What was written stays. */
export async function stopAnswer(executionId: string): Promise<SuccessResult> {
  const result = await ask<SuccessResult>(AgentIpcChannel.CANCEL_EXECUTION, { executionId });
  // Its run may take a while to tell so itself.
  if (result.success) liveAnswers.end(executionId, "stopped");
  return result;
}
