import { Piscina } from "piscina";
import type { ExportFileTask, ExportFileTasks } from "../../../../workers/export-file-worker.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { locateWorkerScript } from "../../../core/workers/locate-worker-script.ts";

const IDLE_TIMEOUT_MS = 10_000;
const IMPORT_THREADS = 3;

/** Threads that read and unpack files, which may be larger than memory. */
export class ExportFileThreads {
  readonly #threads: Piscina;

  constructor(maxThreads: number) {
    this.#threads = new Piscina({
      filename: locateWorkerScript("export-file-worker.ts"),
      minThreads: 0,
      maxThreads,
      idleTimeout: IDLE_TIMEOUT_MS,
    });
    // Without a listener, it would end the application.
    this.#threads.on("error", (error) => {
      const logger = OTelLoggerFactory.getLogger("kestrune.import-v2.export-file-threads");
      logger.error("An idle thread failed", { error });
    });
  }

  /** An aborted signal ends the thread, whatever it is doing. */
  run<Name extends keyof ExportFileTasks>(
    name: Name,
    input: ExportFileTask<Name>["input"],
    signal?: AbortSignal,
  ): Promise<Awaited<ReturnType<ExportFileTasks[Name]>>> {
    return this.#threads.run({ name, input }, signal ? { signal } : {});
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
