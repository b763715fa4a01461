/*
 * Runs one asynchronous task and returns its result with its duration, the longest delay of the
 * event loop and the growth in resident memory.
 */
import { monitorEventLoopDelay } from "node:perf_hooks";
import { tidyMemory } from "./tidy-memory.ts";

const MB = 1024 ** 2;

export interface Measurement {
  readonly ms: number;
  /** Of the main thread. */
  readonly longestPauseMs: number;
  /** By how much the process grew at most. */
  readonly grownMb: number;
}

export async function measure<Result>(
  work: () => Promise<Result>,
): Promise<Measurement & { readonly result: Result }> {
  tidyMemory();
  const delay = monitorEventLoopDelay({ resolution: 5 });
  const before = process.memoryUsage.rss();
  let most = before;
  // A peak between two samples goes unseen, as does one while the main thread is blocked.
  const sampler = setInterval(() => {
    most = Math.max(most, process.memoryUsage.rss());
  }, 20);
  delay.enable();
  const startedAt = performance.now();
  const result = await work();
  const ms = performance.now() - startedAt;
  delay.disable();
  clearInterval(sampler);
  // The histogram counts nanoseconds: 48,000,000 become 48 ms.
  return { result, ms, longestPauseMs: delay.max / 1e6, grownMb: (most - before) / MB };
}
