import { Piscina } from "piscina";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { locateWorkerScript } from "../../core/workers/locate-worker-script.ts";
import type { BundleWork } from "./bundle-work.ts";

export interface BundleTask {
  readonly name: keyof BundleWork;
  readonly input: unknown;
}

const MAX_THREADS = 4;
const IDLE_TIMEOUT_MS = 5_000;
const TIMEOUT_MS = 60_000;

let threads: Piscina<BundleTask, unknown> | undefined;

/** Does work that would hold up the main thread. Nobody waits for longer than a minute. */
export async function runInThread<Name extends keyof BundleWork>(
  name: Name,
  input: Parameters<BundleWork[Name]>[0],
): Promise<ReturnType<BundleWork[Name]>> {
  threads ??= startThreads();
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  try {
    return (await threads.run({ name, input }, { signal })) as ReturnType<BundleWork[Name]>;
  } catch (error) {
    throw signal.aborted ? new Error(`It took longer than ${TIMEOUT_MS / 1000} seconds`) : error;
  }
}

function startThreads(): Piscina<BundleTask, unknown> {
  const filename = locateWorkerScript("support-bundle-worker.ts");
  const pool = new Piscina({
    ...{ filename, minThreads: 0, maxThreads: MAX_THREADS, idleTimeout: IDLE_TIMEOUT_MS },
  });
  pool.on("error", (error) => {
    OTelLoggerFactory.getLogger("kestrune.features.support-bundle").error("An idle thread failed", { error });
  });
  return pool;
}
