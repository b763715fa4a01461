import { locateWorkerScript } from "../../core/workers/locate-worker-script.ts";
import { ThreadPool } from "../../core/workers/thread-pool.ts";
import type { BundleWork } from "./bundle-work.ts";

export interface BundleTask {
  readonly name: keyof BundleWork;
  readonly input: unknown;
}

const MAX_THREADS = 4;
const IDLE_TIMEOUT_MS = 5_000;
const TIMEOUT_MS = 60_000;

let threads: ThreadPool<BundleTask, unknown> | undefined;

/** Does work that would hold up the main thread. Nobody waits for longer than a minute. */
export async function runInThread<Name extends keyof BundleWork>(
  name: Name,
  input: Parameters<BundleWork[Name]>[0],
): Promise<ReturnType<BundleWork[Name]>> {
  threads ??= new ThreadPool({
    filename: locateWorkerScript("support-bundle-worker.ts"),
    maxThreads: MAX_THREADS,
    idleTimeout: IDLE_TIMEOUT_MS,
  });
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  try {
    return (await threads.run({ name, input }, { signal })) as ReturnType<BundleWork[Name]>;
  } catch (error) {
    throw signal.aborted ? new Error(`It took longer than ${TIMEOUT_MS / 1000} seconds`) : error;
  }
}
