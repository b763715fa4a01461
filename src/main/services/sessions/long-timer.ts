import { LONGEST_TIMER_MS } from "../../libs/wait.ts";

/** Fires once, also after more days than the system's timers can count. */
export class LongTimer {
  #timer: NodeJS.Timeout | undefined;

  /** Forgets what it waited for before. After 0 milliseconds nothing happens. */
  arm(delayMs: number, fire: () => void): void {
    this.cancel();
    if (delayMs > 0) this.#wait(Date.now() + delayMs, fire);
  }

  cancel(): void {
    clearTimeout(this.#timer);
  }

  #wait(firesAt: number, fire: () => void): void {
    const restMs = firesAt - Date.now();
    const next = () => (Date.now() >= firesAt ? fire() : this.#wait(firesAt, fire));
    this.#timer = setTimeout(next, Math.min(Math.max(restMs, 1), LONGEST_TIMER_MS)).unref();
  }
}
