import { AgentEventType } from "../../../../../shared/agent/agent-event-type.ts";
import { AgentRunEventType } from "../../../../../shared/agent/agent-run-event-type.ts";
import { toTurnPartEvent } from "../../../../../shared/agent/to-turn-part-event.ts";
import {
  applyTurnPartEvent,
  type TurnPart,
  type TurnPartState,
} from "../../../../../shared/agent/turn-parts.ts";
import { StreamRendererChannel } from "../../../../../shared/channels/stream.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { toStreamPayload } from "../../../core/event-bus/stream-router-payload.ts";

const PART_CHANNELS = {
  [AgentEventType.STREAM_CHUNK]: StreamRendererChannel.AGENT_CHUNK,
  [AgentEventType.STREAM_REASONING]: StreamRendererChannel.AGENT_REASONING,
  [AgentEventType.STREAM_TOOL_CALL]: StreamRendererChannel.AGENT_TOOL_CALL,
  [AgentRunEventType.TOOL_RESULT]: StreamRendererChannel.AGENT_TOOL_RESULT,
} as const;

/** Puts together what the window was told of the answers that are being written, for a window that begins anew. */
export class LiveAnswers {
  readonly #answers = new Map<string, TurnPartState>();
  readonly #unsubscribers: readonly (() => void)[];

  constructor(eventBus: Pick<CentralEventBus, "subscribe">) {
    this.#unsubscribers = Object.entries(PART_CHANNELS).map(([type, channel]) =>
      eventBus.subscribe(type, (event) => {
        const partEvent = toTurnPartEvent(channel, toStreamPayload(event, channel));
        const answer = partEvent && this.#answers.get(partEvent.executionId);
        if (answer) applyTurnPartEvent(answer, partEvent);
      }),
    );
  }

  /** Another attempt at an answer begins it anew. */
  begin(executionId: string): void {
    this.#answers.set(executionId, new Map());
  }

  has(executionId: string): boolean {
    return this.#answers.has(executionId);
  }

  end(executionId: string): void {
    this.#answers.delete(executionId);
  }

  getParts(executionId: string): TurnPart[] {
    const parts = [...(this.#answers.get(executionId)?.values() ?? [])];
    return parts.sort((one, other) => one.seq - other.seq);
  }

  dispose(): void {
    for (const unsubscribe of this.#unsubscribers) unsubscribe();
  }
}
