import { Piscina } from "piscina";
import { encodedValue } from "../../../../../shared/bridge-codec.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";

const WORKER = new URL("../../../../workers/folder-tree-worker.ts", import.meta.url).href;
const MAX_THREADS = 2;
const IDLE_TIMEOUT_MS = 10_000;

let threads: Piscina<string, string> | undefined;

/** A folder's `PathNode` with everything below it, which only the window takes apart: there can be very much. */
export async function readTreeForWindow(path: string): Promise<object> {
  threads ??= startThreads();
  return encodedValue(await threads.run(path));
}

/** Idle threads end by themselves. */
function startThreads(): Piscina<string, string> {
  const pool = new Piscina<string, string>({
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
