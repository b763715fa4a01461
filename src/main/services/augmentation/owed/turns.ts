/** Lets only one at a time work on a matter, in the order in which they asked. */
export class Turns {
  readonly #last = new Map<string, Promise<void>>();

  run<Result>(matter: string, work: () => Promise<Result>): Promise<Result> {
    const turn = (this.#last.get(matter) ?? Promise.resolve()).then(work);
    const forget = () => {
      if (this.#last.get(matter) === end) this.#last.delete(matter);
    };
    const end: Promise<void> = turn.then(forget, forget);
    this.#last.set(matter, end);
    return turn;
  }
}
