import { LONGEST_TIMER_MS } from "../../../../libs/wait.ts";
import type { BudgetConfig, RunConsumption } from "../../budgets/budget-config.ts";
import { HARD_WALL_CLOCK_REASON } from "../../tools/bridge/publish-bridged-tool-result.ts";

/** Measures how long a run works, and stops it when its time is over. While the user is asked, it stands still. */
export class RunClock {
  readonly #controller = new AbortController();
  readonly #endsAt: number;
  #timer: NodeJS.Timeout | undefined;
  #questionCount = 0;
  #openQuestions = 0;
  #askedAt = 0;
  #waitedMs: number;

  constructor(
    { startedAt, waitedMs = 0 }: Pick<RunConsumption, "startedAt" | "waitedMs">,
    { maxWallClockMs }: Pick<BudgetConfig, "maxWallClockMs">,
  ) {
    this.#endsAt = startedAt + maxWallClockMs;
    this.#waitedMs = waitedMs;
    this.#run();
  }

  get signal(): AbortSignal {
    return this.#controller.signal;
  }

  get waitedMs(): number {
    return this.#waitedMs + (this.#openQuestions > 0 ? Date.now() - this.#askedAt : 0);
  }

  /** How often the user was asked. */
  get questionCount(): number {
    return this.#questionCount;
  }

  /** Tools that work side by side can ask at the same time. */
  pause(): void {
    this.#questionCount += 1;
    this.#openQuestions += 1;
    if (this.#openQuestions > 1) return;
    this.#askedAt = Date.now();
    this.stop();
  }

  /** Questions are also withdrawn that nobody has put yet. */
  resume(): void {
    if (this.#openQuestions === 0) return;
    if (this.#openQuestions === 1) {
      this.#waitedMs = this.waitedMs;
      this.#run();
    }
    this.#openQuestions -= 1;
  }

  stop(): void {
    clearTimeout(this.#timer);
  }

  #run(): void {
    const leftMs = this.#endsAt + this.#waitedMs - Date.now();
    const end = () => this.#controller.abort(HARD_WALL_CLOCK_REASON);
    this.#timer = setTimeout(end, Math.min(Math.max(leftMs, 0), LONGEST_TIMER_MS));
    // A question can outlast its run.
    this.#timer.unref();
  }
}
