import { Piscina } from "piscina";
import type { FolderScanTask } from "../../../../../../workers/folder-scan-worker.ts";
import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import { locateWorkerScript } from "../../../../../core/workers/locate-worker-script.ts";
import type { PreScanResult } from "./pre-scan.ts";

const WORKER = locateWorkerScript("folder-scan-worker.ts");
const MAX_THREADS = 2;
const IDLE_TIMEOUT_MS = 10_000;

let threads: Piscina<FolderScanTask, PreScanResult> | undefined;

/** A walk keeps its thread busy, which must not be that of the windows. */
export function preScanInThread(
  rootPath: string,
  options: FolderScanTask["options"],
): Promise<PreScanResult> {
  threads ??= startThreads();
  return threads.run({ rootPath, options });
}

/** Idle threads end by themselves. */
function startThreads(): Piscina<FolderScanTask, PreScanResult> {
  const pool = new Piscina<FolderScanTask, PreScanResult>({
    filename: WORKER,
    minThreads: 0,
    maxThreads: MAX_THREADS,
    idleTimeout: IDLE_TIMEOUT_MS,
  });
  pool.on("error", (error) => {
    const logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2.plugins.filesystem.pre-scan");
    logger.error("An idle thread failed", { error });
  });
  return pool;
}
