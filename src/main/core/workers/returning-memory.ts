import { getHeapStatistics } from "node:v8";

const WORTHWHILE_BYTES = 64 * 1024 * 1024;

/**
 * For threads that do large work. What a thread holds when it ends is given back to the system by the main thread, seconds
 * later and all at once: that can stop the window for longer than anything else does. So the thread does it itself.
 */
export function returningMemory<Task, Result>(
  work: (task: Task) => Promise<Result>,
): (task: Task) => Promise<Result> {
  return async (task) => {
    try {
      return await work(task);
    } finally {
      if (getHeapStatistics().total_heap_size > WORTHWHILE_BYTES) returnMemory();
    }
  };
}

/** The application lets its threads call the collector. Elsewhere, as in tests, there is no window to stop. */
function returnMemory(): void {
  globalThis.gc?.({ type: "major", flavor: "last-resort" });
}
