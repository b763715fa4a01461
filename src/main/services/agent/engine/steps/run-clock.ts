import { rejectOnAbort } from "../../../../libs/reject-on-abort.ts";
import type { BudgetConfig, RunConsumption } from "../../budgets/budget-config.ts";
import { HARD_WALL_CLOCK_REASON } from "../../tools/bridge/publish-bridged-tool-result.ts";
import type { RunFloor } from "../jobs/job-manager.ts";

const LOOK_EVERY_MS = 5_000;

/**
 * Measures how long a run works, and stops it when its time is over. While the user is asked, it stands still, and others
 * have the floor.
 */
export class RunClock {
  readonly #controller = new AbortController();
  readonly #endsAt: number;
  readonly #floor: RunFloor | undefined;
  #timer: NodeJS.Timeout | undefined;
  #questionCount = 0;
  #openQuestions = 0;
  /** Reasons to stand still. */
  #halts = 0;
  #haltedAt = 0;
  /** When it looks next. It comes late if the computer has slept. */
  #looksAt = 0;
  #waitedMs: number;

  constructor(
    { startedAt, waitedMs = 0 }: Pick<RunConsumption, "startedAt" | "waitedMs">,
    { maxWallClockMs }: Pick<BudgetConfig, "maxWallClockMs">,
    floor?: RunFloor,
  ) {
    this.#endsAt = startedAt + maxWallClockMs;
    this.#waitedMs = waitedMs;
    this.#floor = floor;
    this.#run();
  }

  get signal(): AbortSignal {
    return this.#controller.signal;
  }

  /** With the time in which the computer slept. */
  get waitedMs(): number {
    const since = this.#halts > 0 ? this.#haltedAt : this.#looksAt;
    return this.#waitedMs + Math.max(0, Date.now() - since);
  }

  /** How often the user was asked. */
  get questionCount(): number {
    return this.#questionCount;
  }

  /** Tools that work side by side can ask at the same time. */
  pause(): void {
    this.#questionCount += 1;
    this.#openQuestions += 1;
    this.#halt();
    if (this.#openQuestions === 1) this.#floor?.yield();
  }

  /** Questions are also withdrawn that nobody has put yet. */
  resume(): void {
    if (this.#openQuestions === 0) return;
    this.#openQuestions -= 1;
    this.#goOn();
    if (this.#openQuestions === 0) this.#floor?.claim();
  }

  /** To be called before the model is: after a question, others may have it. Whoever stops the run isn't kept waiting. */
  async waitForFloor(stopped: AbortSignal | undefined): Promise<void> {
    const floor = this.#floor;
    if (!floor) return;
    this.#halt();
    const wait = () => floor.whenHeld();
    await (stopped ? rejectOnAbort(stopped, wait).catch(() => {}) : wait());
    this.#goOn();
  }

  stop(): void {
    clearTimeout(this.#timer);
  }

  #halt(): void {
    if (this.#halts === 0) {
      this.#waitedMs = this.waitedMs;
      this.#haltedAt = Date.now();
      this.stop();
    }
    this.#halts += 1;
  }

  #goOn(): void {
    if (this.#halts === 1) {
      this.#waitedMs = this.waitedMs;
      this.#run();
    }
    this.#halts -= 1;
  }

  #run(): void {
    const leftMs = this.#endsAt + this.#waitedMs - Date.now();
    const nextMs = Math.min(Math.max(leftMs, 0), LOOK_EVERY_MS);
    this.#looksAt = Date.now() + nextMs;
    this.#timer = setTimeout(() => this.#look(), nextMs);
    // A question can outlast its run.
    this.#timer.unref();
  }

  #look(): void {
    this.#waitedMs = this.waitedMs;
    this.#looksAt = Number.POSITIVE_INFINITY;
    if (Date.now() < this.#endsAt + this.#waitedMs) this.#run();
    else this.#controller.abort(HARD_WALL_CLOCK_REASON);
  }
}
