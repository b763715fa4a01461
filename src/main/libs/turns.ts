import { rejectOnAbort } from "./reject-on-abort.ts";

/** Lets only one at a time work on a matter, in the order in which they asked. */
export class Turns {
  readonly #last = new Map<string, Promise<unknown>>();

  /** Fails with the signal's reason when that fires before the turn has come. */
  run<Result>(matter: string, work: () => Promise<Result>, signal?: AbortSignal): Promise<Result> {
    const before = this.#last.get(matter) ?? Promise.resolve();
    const turn = rejectOnAbort(signal, () => before).then(work);
    // Whoever gives up waiting lets nobody pass those before them.
    const end = Promise.allSettled([before, turn]).then(() => {
      if (this.#last.get(matter) === end) this.#last.delete(matter);
    });
    this.#last.set(matter, end);
    return turn;
  }
}
