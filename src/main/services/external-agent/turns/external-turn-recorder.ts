import type { ActiveExternalTurn } from "../../../../../shared/external-agent/active-external-turn.ts";
import type { ExternalRuntimeTurnPersistenceInput } from "../../agent/engine/turns/external-runtime-turn.ts";
import type { TextPlace } from "../../agent/memory/parts/turn-parts-builder.ts";
import type { ExternalRuntimeEvent } from "../runtime/external-runtime-event.ts";
import { type ExternalTurnStart, LiveExternalTurn } from "./live-external-turn.ts";

/** Makes one turn of all that a program tells while it answers. */
export class ExternalTurnRecorder {
  readonly #turns = new Map<string, LiveExternalTurn>();

  startTurn(start: ExternalTurnStart): void {
    this.#turns.set(start.runId, new LiveExternalTurn(start));
  }

  /** Gives the whole turn when this event ends it. Events of other runs mean nothing here. */
  record(event: ExternalRuntimeEvent): ExternalRuntimeTurnPersistenceInput | undefined {
    return this.#turns.get(event.refs.runId)?.record(event);
  }

  /** Where the words that this event tells stand in the answer. To be asked before it is recorded. */
  placeText({ refs, payload }: ExternalRuntimeEvent): TextPlace | undefined {
    return this.#turns.get(refs.runId)?.placeText(payload);
  }

  /** What there is of a turn that goes on. */
  describe(runId: string): ActiveExternalTurn | undefined {
    return this.#turns.get(runId)?.describe();
  }

  /** To be called once the turn is kept, or can't be. */
  remove(runId: string): void {
    this.#turns.delete(runId);
  }
}
