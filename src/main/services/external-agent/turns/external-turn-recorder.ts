import type { ExternalRuntimeTurnPersistenceInput } from "../../agent/engine/turns/external-runtime-turn.ts";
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

  /** To be called once the turn is kept, or can't be. */
  remove(runId: string): void {
    this.#turns.delete(runId);
  }
}
