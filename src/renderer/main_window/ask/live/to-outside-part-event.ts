import { toTurnPartEvent } from "../../../../../shared/agent/to-turn-part-event.ts";
import type { TurnPartEvent, TurnPartState } from "../../../../../shared/agent/turn-parts.ts";
import { type StreamPayload, StreamRendererChannel } from "../../../../../shared/channels/stream.ts";

/** Assistants outside tell the places of their words alone: each other step gets its place after what there is. */
export function toOutsidePartEvent(
  channel: string,
  payload: StreamPayload,
  parts: TurnPartState,
): TurnPartEvent | undefined {
  const isText = channel === StreamRendererChannel.EXTERNAL_AGENT_CHUNK;
  return toTurnPartEvent(isText ? StreamRendererChannel.AGENT_CHUNK : channel, {
    seq: parts.size,
    ...payload,
  });
}
