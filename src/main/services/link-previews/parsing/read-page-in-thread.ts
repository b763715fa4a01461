import { locateWorkerScript } from "../../../core/workers/locate-worker-script.ts";
import { ThreadPool } from "../../../core/workers/thread-pool.ts";
import type { PageReading, PageToRead } from "./read-page.ts";

const WORKER = locateWorkerScript("page-reading-worker.ts");
const MAX_THREADS = 3;
const IDLE_TIMEOUT_MS = 30_000;
const LONGEST_READING_MS = 5_000;
const MOST_MEMORY_MB = 512;
const EMPTY_PAGE: PageToRead = { html: "", url: "https://empty.invalid/" };

let threads: ThreadPool<PageToRead, PageReading> | undefined;

/** A page may be made to take without end: then it fails, and only the thread ends. */
export async function readPageInThread(page: PageToRead): Promise<PageReading> {
  threads ??= new ThreadPool({
    filename: WORKER,
    maxThreads: MAX_THREADS,
    idleTimeout: IDLE_TIMEOUT_MS,
    resourceLimits: { maxOldGenerationSizeMb: MOST_MEMORY_MB },
  });
  // The time that a thread takes to start is not the page's fault.
  await threads.run(EMPTY_PAGE);
  return threads.run(page, { signal: AbortSignal.timeout(LONGEST_READING_MS) });
}
