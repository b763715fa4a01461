/*
 * Measures how long a request spent waiting and in each of its steps, from marks set along the
 * way.
 */
import type { UtilityTimings } from "./local-utility-result.ts";

type Mark =
  | "enqueuedAt"
  | "startedAt"
  | "metadataStart"
  | "metadataEnd"
  | "generationStart"
  | "generationEnd"
  | "parsingStart"
  | "parsingEnd";

/** When a request reached each of its steps. */
export class UtilityClock {
  /**
   * Creating the clock counts as entering the queue, so the total has a start.
   */
  readonly #marks: Partial<Record<Mark, number>> = { enqueuedAt: performance.now() };

  mark(mark: Mark): void {
    this.#marks[mark] = performance.now();
  }

  /** From one mark to another, if both were reached. */
  between(start: Mark, end: Mark): number | undefined {
    const { [start]: from, [end]: to } = this.#marks;
    return from === undefined || to === undefined ? undefined : to - from;
  }

  read(): UtilityTimings {
    const steps = {
      queueMs: this.between("enqueuedAt", "startedAt"),
      metadataMs: this.between("metadataStart", "metadataEnd"),
      generationMs: this.between("generationStart", "generationEnd"),
      parsingMs: this.between("parsingStart", "parsingEnd"),
    };
    // Steps that weren't reached are left out, while one of 0 ms stays. Created at 100, started at
    // 130 and read at 400, this gives queueMs 30 and totalMs 300.
    const reached = Object.entries(steps).filter(([, duration]) => duration !== undefined);
    return { ...Object.fromEntries(reached), totalMs: performance.now() - this.#marks.enqueuedAt! };
  }
}
