import { Piscina } from "piscina";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { locateWorkerScript } from "../../../../core/workers/locate-worker-script.ts";
import type { FileToExtract } from "./extract-file-text.ts";

const WORKER = locateWorkerScript("attachment-text-worker.ts");
const IDLE_TIMEOUT_MS = 60_000;
const LONGEST_EXTRACTION_MS = 30_000;

let thread: Piscina<FileToExtract, string> | undefined;

/** A document that takes the thread too long, or all of its memory, counts as one that can't be read. */
export async function extractInThread(file: FileToExtract): Promise<string> {
  thread ??= startThread();
  const signal = AbortSignal.timeout(LONGEST_EXTRACTION_MS);
  try {
    return await thread.run(file, { signal });
  } catch (error) {
    return `[Failed to extract text from ${file.fileName}: ${signal.reason ?? error}]`;
  }
}

function startThread(): Piscina<FileToExtract, string> {
  const pool = new Piscina<FileToExtract, string>({
    ...{ filename: WORKER, minThreads: 0, maxThreads: 1, idleTimeout: IDLE_TIMEOUT_MS },
  });
  pool.on("error", (error) => {
    OTelLoggerFactory.getLogger("kestrune.services.agent.attachments").error("An idle thread failed", {
      error,
    });
  });
  return pool;
}
