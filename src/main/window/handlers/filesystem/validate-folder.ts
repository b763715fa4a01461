import { Piscina } from "piscina";
import { EncodedAnswer } from "../../../../../shared/encoded-answer.ts";
import type { FolderTreeTask } from "../../../../workers/folder-tree-worker.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { locateWorkerScript } from "../../../core/workers/locate-worker-script.ts";

const WORKER = locateWorkerScript("folder-tree-worker.ts");
const MAX_THREADS = 2;
const IDLE_TIMEOUT_MS = 10_000;

let threads: Piscina<FolderTreeTask, Uint8Array> | undefined;

/** The `PathValidation` of a folder that is there, with everything below it, or as many entries as are wanted. */
export async function validateFolder(path: string, mostEntries?: number): Promise<EncodedAnswer> {
  threads ??= startThreads();
  return new EncodedAnswer(await threads.run({ path, mostEntries }));
}

/** Idle threads end by themselves. */
function startThreads(): Piscina<FolderTreeTask, Uint8Array> {
  const pool = new Piscina<FolderTreeTask, Uint8Array>({
    filename: WORKER,
    minThreads: 0,
    maxThreads: MAX_THREADS,
    idleTimeout: IDLE_TIMEOUT_MS,
  });
  pool.on("error", (error) => {
    OTelLoggerFactory.getLogger("kestrune.handlers.filesystem").error("An idle thread failed", { error });
  });
  return pool;
}
