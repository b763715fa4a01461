/*
 * Queues the reads of one vault and hands them to a worker thread one at a time. `read` adds a
 * request and starts the loop unless it is running; the loop settles each promise with what the
 * thread returns. A newer request for the same view, an abort signal and `close` all go through
 * `#end`, which rejects waiting reads at once but can only flag the running one.
 */
import { addAbortListener } from "node:events";
import { deserialize } from "node:v8";
import { locateWorkerScript } from "../../../core/workers/locate-worker-script.ts";
import { routeWorkerLogs } from "../../../core/workers/route-worker-logs.ts";
import { ThreadPool } from "../../../core/workers/thread-pool.ts";
import { isLogRecord } from "../../../core/workers/worker-result.ts";
import { createInterruptionCell, type InterruptionCell, interrupt, isInterrupted } from "./interruption.ts";
import type { VaultReadOutcome, VaultReadTask } from "./read-vault.ts";
import { SupersededError } from "./superseded-error.ts";
import type { ReadOptions } from "./vault-readers.ts";

const WORKER = locateWorkerScript("vault-reader-worker.ts");
// A new thread has to load, and to read the indexes of the vault anew.
const IDLE_TIMEOUT_MS = 30 * 60_000;

interface WaitingRead {
  readonly task: VaultReadTask;
  readonly view: string | undefined;
  resolve(result: unknown): void;
  reject(error: unknown): void;
}

/** The thread that reads one vault, with the requests that wait for it. An idle thread ends by itself. */
export class VaultReader {
  readonly #thread: ThreadPool<VaultReadTask, VaultReadOutcome>;
  #waiting: WaitingRead[] = [];
  #running: Promise<void> | undefined;
  /** What the thread is working on. */
  #current: { readonly read: WaitingRead; readonly interruption: InterruptionCell } | undefined;

  constructor() {
    this.#thread = new ThreadPool({ filename: WORKER, idleTimeout: IDLE_TIMEOUT_MS });
    this.#thread.on("message", (message) => {
      if (isLogRecord(message)) routeWorkerLogs("vault-reader", undefined, [message]);
    });
  }

  async read(task: VaultReadTask, { view, signal }: ReadOptions): Promise<unknown> {
    // Has to come before the new read is queued, which would otherwise end itself.
    if (view !== undefined) this.#end((read) => read.view === view);
    const { promise, ...settle } = Promise.withResolvers<unknown>();
    const read = { task, view, ...settle };
    this.#waiting.push(read);
    this.#running ??= this.#readAllWaiting();
    // `using` removes the listener as soon as the read is settled, so that a signal that lives
    // longer doesn't gather them.
    using _ = signal && addAbortListener(signal, () => this.#end((other) => other === read));
    return await promise;
  }

  /** Ends the thread and its connection as soon as the running request is done. */
  async close(): Promise<void> {
    this.#end(() => true);
    await this.#running;
    await this.#thread.close();
  }

  async #readAllWaiting(): Promise<void> {
    for (let next = this.#waiting.shift(); next; next = this.#waiting.shift()) {
      const interruption = createInterruptionCell();
      this.#current = { read: next, interruption };
      try {
        // The cell is shared memory and not copied to the thread, so a flag set later reaches the
        // query while it runs.
        const task = { ...next.task, interruption };
        const result = resultOf(await this.#thread.run(task));
        next.resolve(task.isEncoded ? result : deserialize(result));
      } catch (error) {
        // Whatever error a flagged read ends with, its caller learns that it was superseded. If
        // the query finishes first, the answer still counts.
        next.reject(isInterrupted(interruption) ? new SupersededError() : error);
      }
    }
    // Nothing is awaited between the last look at the queue and these lines, so no read can slip
    // in and be left waiting.
    this.#current = undefined;
    this.#running = undefined;
  }

  #end(isStale: (read: WaitingRead) => boolean): void {
    if (this.#current && isStale(this.#current.read)) interrupt(this.#current.interruption);
    const stale = this.#waiting.filter(isStale);
    this.#waiting = this.#waiting.filter((read) => !isStale(read));
    for (const { reject } of stale) reject(new SupersededError());
  }
}

function resultOf(outcome: VaultReadOutcome): Uint8Array {
  if ("result" in outcome) return outcome.result;
  // Puts back fields such as `code`, but not the class of the error.
  throw Object.assign(new Error(outcome.failure.message), outcome.failure.fields);
}
