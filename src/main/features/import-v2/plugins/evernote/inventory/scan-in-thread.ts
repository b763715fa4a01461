import { Piscina } from "piscina";
import { z } from "zod";
import type { SourceInventoryReport } from "../../../../../../../shared/imports/source-inventory.ts";
import type { SourceInventoryTask } from "../../../../../../workers/source-inventory-worker.ts";
import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import { locateWorkerScript } from "../../../../../core/workers/locate-worker-script.ts";
import { UserPathValidator } from "../../../orchestration/user-path-validator.ts";

const WORKER = locateWorkerScript("source-inventory-worker.ts");
const IDLE_TIMEOUT_MS = 10_000;
/** Read in a moment. Most exports of a notebook are smaller. */
const MAX_BYTES_PER_FILE = 64 * 1024 * 1024;

const RequestSchema = z.object({ paths: z.array(z.string().min(1)).min(1) });

let thread: Piscina<SourceInventoryTask, SourceInventoryReport> | undefined;

/** What the chosen exports hold. Fails for paths from which nothing may be imported. */
export async function scanInventoryInThread(request: unknown): Promise<SourceInventoryReport> {
  const paths = RequestSchema.parse(request).paths.map(UserPathValidator.validateUserPath);
  thread ??= startThread();
  return thread.run({ paths, maxBytesRead: MAX_BYTES_PER_FILE });
}

/** It ends by itself when it is idle. */
function startThread(): Piscina<SourceInventoryTask, SourceInventoryReport> {
  const pool = new Piscina<SourceInventoryTask, SourceInventoryReport>({
    ...{ filename: WORKER, minThreads: 0, maxThreads: 1, idleTimeout: IDLE_TIMEOUT_MS },
  });
  pool.on("error", (error) => {
    const logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2.plugins.evernote.inventory");
    logger.error("An idle thread failed", { error });
  });
  return pool;
}
