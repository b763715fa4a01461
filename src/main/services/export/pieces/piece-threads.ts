import { availableParallelism } from "node:os";
import { locateWorkerScript } from "../../../core/workers/locate-worker-script.ts";
import { ThreadPool } from "../../../core/workers/thread-pool.ts";
import type { ExportTask } from "../pipeline/export-task.ts";
import type { PieceOf, PieceWorkName, ResultOf } from "./piece-work.ts";

/** With that of the export itself. More would be felt by whoever uses the computer meanwhile. */
const MOST_THREADS = 4;
/** Each thread has few rows at a time, and keeps as much room for them as it gets. */
const RESOURCE_LIMITS = { maxYoungGenerationSizeMb: 12 };

/** Threads that work for one export beside its own. Small exports never start them. */
export class PieceThreads {
  static readonly count = Math.max(1, Math.min(availableParallelism(), MOST_THREADS) - 1);

  readonly #task: ExportTask;
  #threads: ThreadPool | undefined;

  constructor(task: ExportTask) {
    this.#task = task;
  }

  /** Has them load their scripts while their export has other things to do. */
  start(): ThreadPool {
    if (this.#threads) return this.#threads;
    this.#threads = new ThreadPool({
      filename: locateWorkerScript("export-piece-worker.ts"),
      workerData: this.#task,
      resourceLimits: RESOURCE_LIMITS,
      minThreads: PieceThreads.count,
      maxThreads: PieceThreads.count,
    });
    for (let thread = 0; thread < PieceThreads.count; thread++) {
      // Each piece fails where the script can't be loaded, and tells why.
      this.#threads.run(undefined, { name: "load" }).catch(() => {});
    }
    return this.#threads;
  }

  run<Name extends PieceWorkName>(name: Name, piece: PieceOf<Name>): Promise<ResultOf<Name>> {
    return this.start().run({ name, piece }) as Promise<ResultOf<Name>>;
  }

  async close(): Promise<void> {
    await this.#threads?.close();
  }
}
