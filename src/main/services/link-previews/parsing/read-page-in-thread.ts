import { Piscina } from "piscina";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { locateWorkerScript } from "../../../core/workers/locate-worker-script.ts";
import type { PageReading, PageToRead } from "./read-page.ts";

const WORKER = locateWorkerScript("page-reading-worker.ts");
const MAX_THREADS = 3;
const IDLE_TIMEOUT_MS = 30_000;
const LONGEST_READING_MS = 5_000;
const MOST_MEMORY_MB = 512;
const EMPTY_PAGE: PageToRead = { html: "", url: "https://empty.invalid/" };

let threads: Piscina<PageToRead, PageReading> | undefined;

/** A page may be made to take without end: then it fails, and only the thread ends. */
export async function readPageInThread(page: PageToRead): Promise<PageReading> {
  threads ??= startThreads();
  // The time that a thread takes to start is not the page's fault.
  await threads.run(EMPTY_PAGE);
  return threads.run(page, { signal: AbortSignal.timeout(LONGEST_READING_MS) });
}

function startThreads(): Piscina<PageToRead, PageReading> {
  const pool = new Piscina<PageToRead, PageReading>({
    ...{ filename: WORKER, minThreads: 0, maxThreads: MAX_THREADS, idleTimeout: IDLE_TIMEOUT_MS },
    resourceLimits: { maxOldGenerationSizeMb: MOST_MEMORY_MB },
  });
  pool.on("error", (error) => {
    OTelLoggerFactory.getLogger("kestrune.services.link-preview").error("An idle thread failed", { error });
  });
  return pool;
}
