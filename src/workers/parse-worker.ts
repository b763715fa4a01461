/*
 * Waits briefly, then returns the content unchanged with an estimated token count and, on request,
 * some metadata. `runWorkerTask` supplies the logger and wraps the result in the envelope of the
 * pool workers.
 */
import { runWorkerTask } from "../main/core/workers/run-worker-task.ts";
import type { WorkerPoolPayload } from "../main/core/workers/worker-payload.ts";
import type { WorkerResultEnvelope } from "../main/core/workers/worker-result.ts";
import { wait } from "../main/libs/wait.ts";

export interface ParseTask {
  readonly content: string;
  readonly format: string;
  readonly options?: { readonly extractMetadata?: boolean };
}

export interface ParseResult {
  readonly content: string;
  readonly tokenCount: number;
  readonly metadata?: { readonly format: string; readonly length: number; readonly parsedAt: number };
}

const WAIT_MS = 10;
const CHARS_PER_TOKEN = 4;

/** Demonstrates a worker that parses text. It hands the text back. */
export default async function parseWorker(
  payload: WorkerPoolPayload<ParseTask>,
): Promise<WorkerResultEnvelope<ParseResult>> {
  const { taskId, executionContext, data } = payload;
  const { content, format, options } = data;
  return runWorkerTask(
    payload,
    { loggerName: "kestrune.worker.parse", workerType: "parse" },
    async (logger) => {
      logger.info("Parse task received", { taskId, actorId: executionContext.actorId, format });
      await wait(WAIT_MS);
      // The count is rounded up: 9 characters give 3 tokens, and empty content gives 0. Unless
      // `extractMetadata` is true, the spread adds nothing, so the result has no `metadata` key at
      // all rather than one that is undefined.
      return {
        content,
        tokenCount: Math.ceil(content.length / CHARS_PER_TOKEN),
        ...(options?.extractMetadata && {
          metadata: { format, length: content.length, parsedAt: Date.now() },
        }),
      };
    },
  );
}
