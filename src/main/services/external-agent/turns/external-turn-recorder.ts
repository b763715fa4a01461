import type { ActiveExternalTurn } from "../../../../../shared/external-agent/active-external-turn.ts";
import type { ExternalRuntimeTurnPersistenceInput } from "../../agent/engine/turns/external-runtime-turn.ts";
import type { TextPlace } from "../../agent/memory/parts/turn-parts-builder.ts";
import type { ExternalRuntimeEvent } from "../runtime/external-runtime-event.ts";
import type { TerminalStatus } from "../runtime/external-runtime-session-store.ts";
import { type ExternalTurnStart, LiveExternalTurn } from "./live-external-turn.ts";

/** Makes one turn of all that a program tells while it answers. */
export class ExternalTurnRecorder {
  readonly #turns = new Map<string, LiveExternalTurn>();

  startTurn(start: ExternalTurnStart): LiveExternalTurn {
    const turn = new LiveExternalTurn(start);
    this.#turns.set(start.runId, turn);
    return turn;
  }

  /** Gives the whole turn when this event ends it. Events of other runs mean nothing here. */
  record(event: ExternalRuntimeEvent): ExternalRuntimeTurnPersistenceInput | undefined {
    return this.#turns.get(event.refs.runId)?.record(event);
  }

  /** Where the words that this event tells stand in the answer. To be asked before it is recorded. */
  placeText({ refs, payload }: ExternalRuntimeEvent): TextPlace | undefined {
    return this.#turns.get(refs.runId)?.placeText(payload);
  }

  /** What is still to be told of a turn before it ends so. */
  findLastWords(runId: string, status: TerminalStatus): string | undefined {
    return this.#turns.get(runId)?.findLastWords(status);
  }

  /** What there is of a turn that goes on. */
  describe(runId: string): ActiveExternalTurn | undefined {
    return this.#turns.get(runId)?.describe();
  }

  /** To be called before the whole turn is kept. */
  async endDraft(runId: string): Promise<void> {
    await this.#turns.get(runId)?.endDraft();
  }

  /** To be called once the turn is kept, or can't be. */
  async remove(runId: string): Promise<void> {
    const turn = this.#turns.get(runId);
    this.#turns.delete(runId);
    await turn?.endDraft();
  }
}
