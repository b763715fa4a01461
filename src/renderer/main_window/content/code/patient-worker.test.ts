/*
 * Tests the queue of a worker with a fake thread and a faked clock, so that seconds of patience
 * pass at once.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { PatientWorker } from "./patient-worker.ts";

const LONG_MS = 1000;

/** Answers with the task after as many milliseconds as the task says. */
class SlowWorker {
  onmessage: ((event: { data: number }) => void) | undefined;
  #timer: NodeJS.Timeout | undefined;

  postMessage(task: number): void {
    this.#timer = setTimeout(() => this.onmessage?.({ data: task }), task);
  }

  terminate(): void {
    clearTimeout(this.#timer);
  }
}

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

it("gives up a task that takes too long, and none that waits behind it", async () => {
  const start = vi.fn(() => new SlowWorker() as unknown as Worker);
  const worker = new PatientWorker<number, number>(start, LONG_MS);
  const answers = Promise.all([900, 5000, 800].map((task) => worker.ask(task)));
  await vi.runAllTimersAsync();
  expect(await answers).toEqual([900, undefined, 800]);
  // The first thread answers 900 and is ended after 1000 of the 5000 ms; a second one starts for
  // 800, whose own patience begins with its turn.
  expect(start).toHaveBeenCalledTimes(2);
});
