import { type StreamPayload, StreamRendererChannel } from "../channels/stream.ts";
import { isRecord } from "../values.ts";
import type { TurnPartEvent } from "./turn-parts.ts";

/** What a step of a streaming answer adds to the answer's parts; nothing for a step that adds none. */
export function toTurnPartEvent(
  channel: string,
  { executionId, seq = 0, partId, ...step }: StreamPayload,
): TurnPartEvent | undefined {
  if (!executionId) return undefined;
  const { token: delta, offset, toolCallId, toolName = "", args, success = true, error } = step;
  switch (channel) {
    case StreamRendererChannel.AGENT_CHUNK:
      return delta && partId ? { kind: "text", partId, executionId, seq, delta, offset } : undefined;
    case StreamRendererChannel.AGENT_REASONING:
      return delta && partId ? { kind: "reasoning", partId, executionId, seq, delta, offset } : undefined;
    case StreamRendererChannel.AGENT_TOOL_CALL:
      if (!toolCallId) return undefined;
      return {
        kind: "tool_call",
        partId: partId ?? toolCallId,
        executionId,
        seq,
        toolCallId,
        toolName,
        args: isRecord(args) ? args : {},
      };
    case StreamRendererChannel.AGENT_TOOL_RESULT:
      // Its place doesn't matter: a turn shows it with its call.
      return toolCallId
        ? {
            kind: "tool_result",
            partId: `result:${toolCallId}`,
            executionId,
            seq,
            toolCallId,
            success,
            ...(error && { error: error.message }),
          }
        : undefined;
    default:
      return undefined;
  }
}
