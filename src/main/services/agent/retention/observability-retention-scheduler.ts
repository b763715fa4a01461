/*
 * Repeats an asynchronous pass with one-shot timers: starting arms the first, and each tick runs
 * the pass and arms the next when it has ended, whether well or not. Three fields steer this: one
 * tells whether timers may be armed at all, one holds the latest timer so that it can be replaced
 * or cleared, and one keeps two passes from overlapping.
 */
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";

interface Timer {
  unref?(): unknown;
}

interface RetentionSchedule<Handle> {
  readonly run: () => Promise<unknown>;
  readonly initialDelayMs?: number;
  readonly intervalMs?: number;
  readonly setTimeoutFn?: (callback: () => void, delayMs: number) => Handle;
  readonly clearTimeoutFn?: (timer: Handle) => void;
}

// Starting the application comes first.
const INITIAL_DELAY_MS = 5 * 60_000;
const INTERVAL_MS = 6 * 60 * 60_000;

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.retention");

/** Repeats a pass, each some time after the end of the one before. */
export class ObservabilityRetentionScheduler<Handle extends Timer = NodeJS.Timeout> {
  readonly #run: () => Promise<unknown>;
  readonly #initialDelayMs: number;
  readonly #intervalMs: number;
  readonly #setTimeout: (callback: () => void, delayMs: number) => Handle;
  readonly #clearTimeout: (timer: Handle) => void;
  /**
   * Still holds the fired timer while its pass runs; clearing that one has no effect.
   */
  #timer: Handle | undefined;
  #isStarted = false;
  #isRunning = false;

  constructor(schedule: RetentionSchedule<Handle>) {
    const { run, initialDelayMs = 0, intervalMs = 0, setTimeoutFn, clearTimeoutFn } = schedule;
    this.#run = run;
    // Zero, negative numbers and NaN fall back to the default as well, so a bad value can't make
    // passes follow each other without a pause.
    this.#initialDelayMs = initialDelayMs > 0 ? initialDelayMs : INITIAL_DELAY_MS;
    this.#intervalMs = intervalMs > 0 ? intervalMs : INTERVAL_MS;
    this.#setTimeout = setTimeoutFn ?? (setTimeout as never);
    this.#clearTimeout = clearTimeoutFn ?? (clearTimeout as never);
  }

  start(): void {
    if (this.#isStarted) return;
    this.#isStarted = true;
    this.#arm(this.#initialDelayMs);
  }

  /** A pass that runs comes to its end. */
  stop(): void {
    this.#isStarted = false;
    if (this.#timer !== undefined) this.#clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  #arm(delayMs: number): void {
    // A pass that ends after `stop` still comes here, and must not set a new timer.
    if (!this.#isStarted) return;
    // Stopped and started again during a pass, there is a timer already.
    if (this.#timer !== undefined) this.#clearTimeout(this.#timer);
    this.#timer = this.#setTimeout(() => void this.#tick(), delayMs);
    // A waiting timer alone then doesn't keep the process alive.
    this.#timer.unref?.();
  }

  async #tick(): Promise<void> {
    if (!this.#isStarted) return;
    // Happens after a stop and start during a long pass: the new timer fires while the old pass
    // still runs, and is put off by one interval.
    if (this.#isRunning) return this.#arm(this.#intervalMs);
    this.#isRunning = true;
    try {
      await this.#run();
    } catch (error) {
      // Nobody awaits a tick, so an error let through here would become an unhandled rejection.
      logger.warn("observability-retention scheduled pass failed", { error: messageOf(error) });
    } finally {
      this.#isRunning = false;
      this.#arm(this.#intervalMs);
    }
  }
}
