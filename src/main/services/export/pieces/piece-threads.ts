import { availableParallelism } from "node:os";
import { Piscina } from "piscina";
import { locateWorkerScript } from "../../../core/workers/locate-worker-script.ts";
import type { ExportTask } from "../pipeline/export-task.ts";
import type { PieceOf, PieceWorkName, ResultOf } from "./piece-work.ts";

/** With that of the export itself. More would be felt by whoever uses the computer meanwhile. */
const MOST_THREADS = 4;
/** Each thread has few rows at a time, and keeps as much room for them as it gets. */
const RESOURCE_LIMITS = { maxYoungGenerationSizeMb: 16 };
/** Stages that need them follow each other with pauses. */
const IDLE_TIMEOUT_MS = 30_000;

/** Threads that work for one export beside its own. They start when they are first needed. */
export class PieceThreads {
  static readonly count = Math.max(1, Math.min(availableParallelism(), MOST_THREADS) - 1);

  readonly #threads: Piscina;

  constructor(task: ExportTask) {
    this.#threads = new Piscina({
      filename: locateWorkerScript("export-piece-worker.ts"),
      workerData: task,
      resourceLimits: RESOURCE_LIMITS,
      ...{ minThreads: 0, maxThreads: PieceThreads.count, idleTimeout: IDLE_TIMEOUT_MS },
    });
    // The piece that a thread fails with tells of it.
    this.#threads.on("error", () => {});
  }

  run<Name extends PieceWorkName>(name: Name, piece: PieceOf<Name>): Promise<ResultOf<Name>> {
    return this.#threads.run({ name, piece });
  }

  close(): Promise<void> {
    return this.#threads.close();
  }
}
