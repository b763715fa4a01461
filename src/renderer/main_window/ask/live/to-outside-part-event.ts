import { toTurnPartEvent } from "../../../../../shared/agent/to-turn-part-event.ts";
import type { TurnPartEvent, TurnPartState } from "../../../../../shared/agent/turn-parts.ts";
import { type StreamPayload, StreamRendererChannel } from "../../../../../shared/channels/stream.ts";
import { readOutcome } from "../transcript/read-outcome.ts";

/**
 * Assistants outside tell the places of their words alone: each other step gets its place after what there is. Why a
 * tool gave nothing stands in its result.
 */
export function toOutsidePartEvent(
  channel: string,
  payload: StreamPayload,
  parts: TurnPartState,
): TurnPartEvent | undefined {
  const isText = channel === StreamRendererChannel.EXTERNAL_AGENT_CHUNK;
  const event = toTurnPartEvent(isText ? StreamRendererChannel.AGENT_CHUNK : channel, {
    seq: parts.size,
    ...payload,
  });
  if (event?.kind !== "tool_result" || event.success || event.error !== undefined) return event;
  const error = readOutcome(payload.result);
  return typeof error === "string" ? { ...event, error } : event;
}
