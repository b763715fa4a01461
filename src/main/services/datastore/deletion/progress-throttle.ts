/** Passes on the first report at once, then at most one in each window: the latest. */
export class ProgressThrottle<Report> {
  readonly #windowMs: number;
  readonly #emit: (report: Report) => void;
  #window: NodeJS.Timeout | undefined;
  #pending: { readonly report: Report } | undefined;
  #isDisposed = false;

  constructor(windowMs: number, emit: (report: Report) => void) {
    this.#windowMs = windowMs;
    this.#emit = emit;
  }

  report(report: Report): void {
    if (this.#isDisposed) return;
    if (this.#window) {
      this.#pending = { report };
      return;
    }
    this.#emit(report);
    this.#window = setTimeout(() => this.flush(), this.#windowMs);
  }

  /** Passes on what still waits, which opens a new window. */
  flush(): void {
    clearTimeout(this.#window);
    this.#window = undefined;
    const pending = this.#pending;
    this.#pending = undefined;
    if (pending) this.report(pending.report);
  }

  /** Passes on what still waits, and nothing more after that. */
  end(): void {
    this.flush();
    clearTimeout(this.#window);
    this.#isDisposed = true;
  }
}
