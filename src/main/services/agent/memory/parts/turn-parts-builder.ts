import {
  foldTurnPartEvents,
  type TurnPart,
  type TurnPartEvent,
} from "../../../../../../shared/agent/turn-parts.ts";
import type { PlainRecord } from "../../../../libs/parse-record.ts";

interface OpenRun {
  readonly kind: "text" | "reasoning";
  readonly partId: string;
  readonly seq: number;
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

  text(delta: string): void {
    this.#continueRun("text", delta);
  }

  reasoning(delta: string): void {
    this.#continueRun("reasoning", delta);
  }

  toolCall(toolCallId: string, toolName: string, args: PlainRecord): void {
    this.#events.push({
      ...{ kind: "tool_call", partId: toolCallId, ...this.#closeRun() },
      ...{ toolCallId, toolName, args },
    });
  }

  /** What the tool answered is no part of the turn: it can be of any size. */
  toolResult(toolCallId: string, success: boolean, error?: string): void {
    this.#events.push({
      ...{ kind: "tool_result", partId: `result:${toolCallId}`, ...this.#closeRun() },
      ...{ toolCallId, success, ...(error !== undefined && { error }) },
    });
  }

  error(message: string): void {
    const place = this.#closeRun();
    this.#events.push({ kind: "error", partId: `error-${place.seq}`, ...place, message });
  }

  toOrderedParts(): TurnPart[] {
    return foldTurnPartEvents(this.#events);
  }

  #continueRun(kind: OpenRun["kind"], delta: string): void {
    if (!delta) return;
    if (this.#openRun?.kind !== kind) {
      const seq = this.#nextSeq++;
      this.#openRun = { kind, partId: `${kind}-${seq}`, seq };
    }
    this.#events.push({ ...this.#openRun, executionId: this.#executionId, delta });
  }

  #closeRun(): Pick<TurnPart, "executionId" | "seq"> {
    this.#openRun = undefined;
    return { executionId: this.#executionId, seq: this.#nextSeq++ };
  }
}
