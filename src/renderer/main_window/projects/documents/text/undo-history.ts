import type { Writing } from "./lines.ts";

const KEPT_STEPS = 300;
/** What is typed without a longer pause is taken back at once. */
const PAUSE_MS = 900;
const LONGEST_STEP_MS = 5_000;

/** What a text was like before each step of its writer. */
export class UndoHistory {
  #past: Writing[] = [];
  #future: Writing[] = [];
  #lastStep = "";
  #lastTime = 0;
  #beginning = 0;

  /** Steps of the same name that follow each other quickly are one. A step without a name is always one of its own. */
  record(before: Writing, step = "", now = Date.now()): void {
    const isQuick = now - this.#lastTime < PAUSE_MS && now - this.#beginning < LONGEST_STEP_MS;
    const goesOn = step !== "" && step === this.#lastStep && isQuick;
    this.#lastStep = step;
    this.#lastTime = now;
    this.#future = [];
    if (goesOn) return;
    this.#beginning = now;
    this.#past = [...this.#past.slice(-KEPT_STEPS), before];
  }

  /** What comes now is a step of its own. */
  endStep(): void {
    this.#lastStep = "";
  }

  undo(present: Writing): Writing | undefined {
    this.endStep();
    const before = this.#past.pop();
    if (before) this.#future.push(present);
    return before;
  }

  redo(present: Writing): Writing | undefined {
    this.endStep();
    const after = this.#future.pop();
    if (after) this.#past.push(present);
    return after;
  }

  /** For what others have changed: to undo one's own steps doesn't take it back. */
  revise(revise: (writing: Writing) => Writing): void {
    this.#past = this.#past.map(revise);
    this.#future = this.#future.map(revise);
  }
}
