import {
  foldTurnPartEvents,
  type TurnPart,
  type TurnPartEvent,
} from "../../../../../../shared/agent/turn-parts.ts";
import type { PlainRecord } from "../../../../../../shared/values.ts";

/** Where in the turn words stand. */
export interface TextPlace {
  readonly partId: string;
  readonly seq: number;
  readonly offset: number;
}

interface OpenRun extends TextPlace {
  readonly kind: "text" | "reasoning";
}

/** Records what happens in one turn of an agent, in the order in which it is told. */
export class TurnPartsBuilder {
  readonly #executionId: string;
  readonly #events: TurnPartEvent[] = [];
  #openRun: OpenRun | undefined;
  #nextSeq = 0;

  constructor(executionId: string) {
    this.#executionId = executionId;
  }

  get partEvents(): readonly TurnPartEvent[] {
    return this.#events;
  }

  /** Where the next words will stand. */
  get textEnd(): TextPlace {
    const { partId, seq, offset } = this.#findRun("text");
    return { partId, seq, offset };
  }

  /** What stood behind the offset before is gone. */
  text(delta: string, offset?: number): void {
    this.#continueRun("text", delta, offset);
  }

  reasoning(delta: string): void {
    this.#continueRun("reasoning", delta);
  }

  toolCall(toolCallId: string, toolName: string, args: PlainRecord): void {
    this.#events.push({
      kind: "tool_call",
      partId: toolCallId,
      ...this.#closeRun(),
      toolCallId,
      toolName,
      args,
    });
  }

  /** What the tool answered is no part of the turn: it can be of any size. */
  toolResult(toolCallId: string, success: boolean, error?: string): void {
    this.#events.push({
      kind: "tool_result",
      partId: `result:${toolCallId}`,
      ...this.#closeRun(),
      toolCallId,
      success,
      ...(error !== undefined && { error }),
    });
  }

  error(message: string): void {
    const place = this.#closeRun();
    this.#events.push({ kind: "error", partId: `error-${place.seq}`, ...place, message });
  }

  toOrderedParts(): TurnPart[] {
    return foldTurnPartEvents(this.#events);
  }

  #continueRun(kind: OpenRun["kind"], delta: string, offset = this.#findRun(kind).offset): void {
    if (!delta) return;
    const run = this.#findRun(kind);
    this.#events.push({ ...run, executionId: this.#executionId, offset, delta });
    this.#openRun = { ...run, offset: offset + delta.length };
    this.#nextSeq = run.seq + 1;
  }

  /** The one that goes on, or else the one that would begin. */
  #findRun(kind: OpenRun["kind"]): OpenRun {
    if (this.#openRun?.kind === kind) return this.#openRun;
    return { kind, partId: `${kind}-${this.#nextSeq}`, seq: this.#nextSeq, offset: 0 };
  }

  #closeRun(): Pick<TurnPart, "executionId" | "seq"> {
    this.#openRun = undefined;
    return { executionId: this.#executionId, seq: this.#nextSeq++ };
  }
}
