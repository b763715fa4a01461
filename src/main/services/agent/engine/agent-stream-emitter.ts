/*
 * Turns the stream events of one run into bus events. A table gives for each event type the bus
 * type and a function that shapes the payload; `emit` looks up the row, adds the run's id and
 * references, and publishes at once. The emitter remembers nothing between calls, so the order of
 * events is up to the caller: a delta after `complete` would still go out.
 */
import { AgentEventType } from "../../../../../shared/agent/agent-event-type.ts";
import { createBusEvent } from "../../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";

export type AgentStreamEvent =
  | { readonly type: "text-delta"; readonly text: string }
  | {
      readonly type: "tool-call";
      readonly toolName: string;
      readonly toolCallId: string;
      readonly args: unknown;
    }
  | {
      readonly type: "tool-result";
      readonly toolName: string;
      readonly toolCallId: string;
      readonly result?: unknown;
      readonly error?: unknown;
      readonly durationMs?: number;
    }
  | { readonly type: "step-finished"; readonly stepNumber: number; readonly usage?: unknown }
  | {
      readonly type: "complete";
      readonly finalText?: string;
      readonly usage?: unknown;
      readonly finishReason?: string;
    }
  | { readonly type: "error"; readonly error: unknown }
  | { readonly type: "aborted" };

type EventOfType<Type extends AgentStreamEvent["type"]> = Extract<AgentStreamEvent, { type: Type }>;
type Fields = Readonly<Record<string, unknown>>;

/**
 * The mapped type demands a row for every member of the union, so a new event type does not
 * compile until it is described here. A `complete` without `finalText` still gets `content: ""`.
 */
const PUBLISHED: {
  readonly [Type in AgentStreamEvent["type"]]: readonly [
    type: AgentEventType,
    describe: (event: EventOfType<Type>) => Fields,
  ];
} = {
  "text-delta": [AgentEventType.STREAM_CHUNK, ({ text }) => ({ delta: text, content: text })],
  "tool-call": [AgentEventType.STREAM_TOOL_CALL, withoutType],
  "tool-result": [AgentEventType.TOOL_EXECUTED, withoutType],
  "step-finished": [AgentEventType.STEP_FINISHED, withoutType],
  complete: [
    AgentEventType.STREAM_COMPLETE,
    (event) => ({ content: event.finalText ?? "", ...withoutType(event) }),
  ],
  error: [AgentEventType.STREAM_ERROR, withoutType],
  aborted: [AgentEventType.STREAM_ABORTED, () => ({})],
};

/** Publishes a run that has no publisher of its own, since something else than the engine drives it. */
export class AgentStreamEmitter {
  readonly #eventBus: Pick<CentralEventBus, "publish">;
  readonly #executionId: string;
  readonly #refs: Fields | undefined;

  constructor(eventBus: Pick<CentralEventBus, "publish">, executionId: string, refs?: Fields) {
    this.#eventBus = eventBus;
    this.#executionId = executionId;
    this.#refs = refs;
  }

  /** Anything else than an `AgentStreamEvent` is left out. */
  emit<Type extends AgentStreamEvent["type"]>(event: EventOfType<Type>): void {
    // Checks own properties, since a type such as "toString" would otherwise be found on the
    // prototype.
    if (!Object.hasOwn(PUBLISHED, event.type)) return;
    // The cast ties the row's function to the same `Type` as the event, which the compiler needs
    // to accept the call below.
    const [type, describe] = PUBLISHED[event.type as Type];
    const executionId = this.#executionId;
    // The id and `refs` come last in the data, so they win over event fields of the same name.
    // Without references the key `refs` is absent rather than undefined.
    this.#eventBus.publish(
      createBusEvent({
        type,
        category: "SYSTEM",
        severity: "info",
        correlationId: executionId,
        executionId,
        metadata: { source: "agent" },
        data: { ...describe(event), executionId, ...(this.#refs && { refs: this.#refs }) },
      }),
    );
  }
}

/**
 * The copy is shallow: the event itself keeps its type, while values such as `args` are shared
 * with the payload.
 */
function withoutType({ type: _type, ...fields }: AgentStreamEvent): Fields {
  return fields;
}
