import { setTimeout as sleep } from "node:timers/promises";

// A timer takes no more and would fire at once.
export const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** Rejects as soon as the signal is aborted. */
export async function wait(delayMs: number, signal?: AbortSignal): Promise<void> {
  await sleep(Math.min(delayMs, LONGEST_TIMER_MS), undefined, { signal });
}
