import { toTurnPartEvent } from "../../../../../shared/agent/to-turn-part-event.ts";
import type { TurnPartEvent, TurnPartState } from "../../../../../shared/agent/turn-parts.ts";
import { type StreamPayload, StreamRendererChannel } from "../../../../../shared/channels/stream.ts";

/** Assistants outside only tell what comes next: each step gets its place after what there is. */
export function toOutsidePartEvent(
  channel: string,
  payload: StreamPayload,
  parts: TurnPartState,
): TurnPartEvent | undefined {
  const seq = parts.size;
  if (channel !== StreamRendererChannel.EXTERNAL_AGENT_CHUNK) {
    return toTurnPartEvent(channel, { seq, ...payload });
  }
  const last = [...parts.values()].at(-1);
  const partId = last?.kind === "text" ? last.partId : `text-${seq}`;
  return toTurnPartEvent(StreamRendererChannel.AGENT_CHUNK, { seq, partId, ...payload });
}
