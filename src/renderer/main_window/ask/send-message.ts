import type { SuccessResult } from "../../../../shared/agent/agent-requests.ts";
import type { StreamChatRequest, StreamChatResult } from "../../../../shared/agent/stream-chat.ts";
import { AgentIpcChannel } from "../../../../shared/channels/agent.ts";
import { ask } from "../bridge/ask.ts";

/** Has the assistant answer. Without a thread, the message begins one. */
export const sendMessage = (request: StreamChatRequest): Promise<StreamChatResult> =>
  ask<StreamChatResult>(AgentIpcChannel.STREAM_CHAT, request);

/** Ends an answer that is written or waits for its turn. What was written stays. */
export const stopAnswer = (executionId: string): Promise<SuccessResult> =>
  ask<SuccessResult>(AgentIpcChannel.CANCEL_EXECUTION, { executionId });
