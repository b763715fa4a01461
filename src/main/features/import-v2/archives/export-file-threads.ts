import type { ExportFileTask, ExportFileTasks } from "../../../../workers/export-file-worker.ts";
import { locateWorkerScript } from "../../../core/workers/locate-worker-script.ts";
import { ThreadPool } from "../../../core/workers/thread-pool.ts";

const IDLE_TIMEOUT_MS = 10_000;
const IMPORT_THREADS = 3;

/** Threads that read and unpack files, which may be larger than memory. */
export class ExportFileThreads {
  readonly #threads: ThreadPool;

  constructor(maxThreads: number) {
    this.#threads = new ThreadPool({
      filename: locateWorkerScript("export-file-worker.ts"),
      maxThreads,
      idleTimeout: IDLE_TIMEOUT_MS,
    });
  }

  /** An aborted signal ends the thread, whatever it is doing. */
  run<Name extends keyof ExportFileTasks>(
    name: Name,
    input: ExportFileTask<Name>["input"],
    signal?: AbortSignal,
  ): Promise<Awaited<ReturnType<ExportFileTasks[Name]>>> {
    const result = this.#threads.run({ name, input }, signal && { signal });
    return result as Promise<Awaited<ReturnType<ExportFileTasks[Name]>>>;
  }

  async shutdown(): Promise<void> {
    await this.#threads.destroy();
  }
}

let ofImports: ExportFileThreads | undefined;

/** Those of whatever people import by hand. They end by themselves when they are idle. */
export function getExportFileThreads(): ExportFileThreads {
  ofImports ??= new ExportFileThreads(IMPORT_THREADS);
  return ofImports;
}
