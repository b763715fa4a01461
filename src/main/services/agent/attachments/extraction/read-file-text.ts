import { locateWorkerScript } from "../../../../core/workers/locate-worker-script.ts";
import { ThreadPool } from "../../../../core/workers/thread-pool.ts";
import { type FileText, type FileToRead, missText } from "./file-text.ts";

const WORKER = locateWorkerScript("attachment-text-worker.ts");
const IDLE_TIMEOUT_MS = 60_000;
const LONGEST_EXTRACTION_MS = 30_000;

let thread: ThreadPool<FileToRead, FileText> | undefined;

/**
 * The text of any file, as everybody reads it who reads files for a model: that of PDFs and Office documents, and of text
 * files in whatever encoding they were written. A file that takes the thread too long, or all of its memory, counts as one
 * that can't be read.
 */
export async function readFileText(file: FileToRead): Promise<FileText> {
  thread ??= new ThreadPool({ filename: WORKER, idleTimeout: IDLE_TIMEOUT_MS });
  const signal = AbortSignal.timeout(LONGEST_EXTRACTION_MS);
  try {
    return await thread.run(file, { signal });
  } catch (error) {
    return missText(`Failed to extract text from ${file.fileName}: ${signal.reason ?? error}`);
  }
}
