import type { AssistantModelMessage } from "ai";
import type { ModelCallResponse } from "../turn-interceptor.ts";
import type { ModelAnswer } from "./call-model.ts";

/** As the provider has sent it, unless an interceptor has changed it. */
export function toAssistantMessage(
  { response: original, message }: ModelAnswer,
  { responseText: text, proposedToolCalls: calls }: ModelCallResponse,
): AssistantModelMessage {
  const isUnchanged = text === original.responseText && calls === original.proposedToolCalls;
  if (isUnchanged && message) return message;
  return {
    role: "assistant",
    content: [
      ...(text === null ? [] : [{ type: "text" as const, text }]),
      ...calls.map(({ toolCallId, toolName, args: input }) => {
        return { type: "tool-call" as const, toolCallId, toolName, input };
      }),
    ],
  };
}
