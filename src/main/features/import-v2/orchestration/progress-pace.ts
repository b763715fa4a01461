interface Progress {
  readonly stage: string;
  readonly waitingOnGate?: boolean;
}

const SHORTEST_PAUSE_MS = 250;

/** Passes on new stages at once, and of all else four reports a second at most: each time the latest. */
export class ProgressPace<Report extends Progress> {
  readonly #emit: (report: Report) => void;
  #pause: NodeJS.Timeout | undefined;
  #last: Report | undefined;
  #pending: Report | undefined;

  constructor(emit: (report: Report) => void) {
    this.#emit = emit;
  }

  report(report: Report): void {
    const isNewStage =
      report.stage !== this.#last?.stage || report.waitingOnGate !== this.#last.waitingOnGate;
    this.#last = report;
    // The window may miss what follows another report closely, so a new stage is told again after the pause.
    if (this.#pause) this.#pending = report;
    if (isNewStage || !this.#pause) this.#emit(report);
    this.#pause ??= setTimeout(() => this.#endPause(), SHORTEST_PAUSE_MS);
  }

  /** Passes on what still waits, and nothing more after that. */
  end(): void {
    clearTimeout(this.#pause);
    if (this.#pending) this.#emit(this.#pending);
    this.#pending = undefined;
  }

  #endPause(): void {
    this.#pause = undefined;
    const pending = this.#pending;
    this.#pending = undefined;
    if (pending) this.report(pending);
  }
}
