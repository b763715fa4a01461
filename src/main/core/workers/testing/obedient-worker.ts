// A worker script for tests: it does what its task says.
import { wait } from "../../../libs/wait.ts";
import type { CooperativeCancelSignal } from "../cooperative-cancel-signal.ts";
import { runWorkerTask } from "../run-worker-task.ts";
import type { WorkerPoolPayload } from "../worker-payload.ts";

/**
 * The fields can be combined. They are carried out in a fixed order: log, wait, block, wait for
 * cancellation, then fail or answer.
 */
export interface Order {
  readonly log?: string;
  readonly waitMs?: number;
  /** Keeps the thread busy and deaf to everything. */
  readonly blockMs?: number;
  /**
   * Has no effect without a `cancelSignal`.
   */
  readonly waitForCancellation?: boolean;
  readonly fail?: string;
  readonly answer?: unknown;
  readonly cancelSignal?: CooperativeCancelSignal;
}

export default async function obedientWorker(payload: WorkerPoolPayload<Order>): Promise<unknown> {
  const { log, waitMs, blockMs, waitForCancellation, fail, answer, cancelSignal } = payload.data;
  return runWorkerTask(
    payload,
    { loggerName: "kestrune.worker.obedient", workerType: "test" },
    async (logger) => {
      if (log) logger.info(log, { detail: 1 });
      // Leaves the thread's event loop free, unlike `blockMs`.
      if (waitMs) await wait(waitMs);
      if (blockMs) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, blockMs);
      // Sleeps only while the cell is 0, so a cancellation that came earlier isn't missed: the
      // wait returns at once.
      if (waitForCancellation && cancelSignal) Atomics.wait(cancelSignal.flag, 0, 0);
      // An order with both `fail` and `answer` fails.
      if (fail) throw new Error(fail);
      return answer;
    },
  );
}
