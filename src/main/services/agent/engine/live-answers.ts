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

const ENDS = [
  AgentEventType.EXECUTION_COMPLETED,
  AgentEventType.EXECUTION_FAILED,
  AgentEventType.EXECUTION_CANCELLED,
  AgentEventType.STREAM_ABORTED,
];

/** Puts together what the window was told of the answers that are being written, for a window that begins anew. */
export class LiveAnswers {
  readonly #answers = new Map<string, TurnPartState>();
  /** Those whose runs have yet to end: what was stopped has still to be kept. */
  readonly #ended = new Map<string, TurnPartState>();
  /** Of the answers whose jobs have yet to end. */
  readonly #toldEnds = new Set<string>();
  readonly #unsubscribers: readonly (() => void)[];

  constructor(eventBus: Pick<CentralEventBus, "subscribe">) {
    const parts = Object.entries(PART_CHANNELS).map(([type, channel]) =>
      eventBus.subscribe(type, (event) => {
        const partEvent = toTurnPartEvent(channel, toStreamPayload(event, channel));
        const answer = partEvent && this.#find(partEvent.executionId);
        if (answer) applyTurnPartEvent(answer, partEvent);
      }),
    );
    const ends = ENDS.map((type) =>
      eventBus.subscribe(type, ({ executionId }) => {
        if (executionId && this.has(executionId)) this.#toldEnds.add(executionId);
      }),
    );
    this.#unsubscribers = [...parts, ...ends];
  }

  /** Another attempt at an answer begins it anew. */
  begin(executionId: string): void {
    this.#toldEnds.delete(executionId);
    this.#answers.set(executionId, new Map());
  }

  has(executionId: string): boolean {
    return this.#answers.has(executionId);
  }

  /** Whether the run has told how it ended. Its job ends, or begins anew, a moment later. */
  hasToldEnd(executionId: string): boolean {
    return this.#toldEnds.has(executionId);
  }

  end(executionId: string): void {
    this.#toldEnds.delete(executionId);
    const answer = this.#answers.get(executionId);
    if (answer) this.#ended.set(executionId, answer);
    this.#answers.delete(executionId);
  }

  /** To be called when the run is over, and all that it wrote is kept. */
  forget(executionId: string): void {
    this.#ended.delete(executionId);
  }

  getParts(executionId: string): TurnPart[] {
    return toOrderedParts(this.#answers.get(executionId));
  }

  /** Also of an answer that has just ended. */
  getLatestParts(executionId: string): TurnPart[] {
    return toOrderedParts(this.#find(executionId));
  }

  dispose(): void {
    for (const unsubscribe of this.#unsubscribers) unsubscribe();
  }

  #find(executionId: string): TurnPartState | undefined {
    return this.#answers.get(executionId) ?? this.#ended.get(executionId);
  }
}

function toOrderedParts(answer: TurnPartState = new Map()): TurnPart[] {
  return [...answer.values()].sort((one, other) => one.seq - other.seq);
}
