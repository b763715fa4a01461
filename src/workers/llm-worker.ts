/*
 * Waits briefly, then answers with a text that quotes the prompt and with token counts estimated
 * from lengths. `runWorkerTask` supplies the logger and wraps the answer in the envelope that
 * callers of pool workers expect.
 */
import { runWorkerTask } from "../main/core/workers/run-worker-task.ts";
import type { WorkerPoolPayload } from "../main/core/workers/worker-payload.ts";
import type { WorkerResultEnvelope } from "../main/core/workers/worker-result.ts";
import { wait } from "../main/libs/wait.ts";

export interface LlmTask {
  readonly model: string;
  readonly prompt: string;
  readonly params?: { readonly maxTokens?: number };
}

export interface LlmResult {
  readonly text: string;
  readonly usage: {
    readonly promptTokens: number;
    readonly completionTokens: number;
    readonly totalTokens: number;
  };
  readonly finishReason: "stop";
}

const WAIT_MS = 50;
const CHARS_PER_TOKEN = 4;
const DEFAULT_MAX_TOKENS = 100;
const MOST_COMPLETION_TOKENS = 50;
const QUOTED_PROMPT_CHARS = 50;

/** Demonstrates a worker that calls a language model. It calls none. */
export default async function llmWorker(
  payload: WorkerPoolPayload<LlmTask>,
): Promise<WorkerResultEnvelope<LlmResult>> {
  const { taskId, executionContext, data } = payload;
  const { model, prompt, params } = data;
  return runWorkerTask(payload, { loggerName: "kestrune.worker.llm", workerType: "llm" }, async (logger) => {
    logger.info("LLM task received", { taskId, actorId: executionContext.actorId, model });
    await wait(WAIT_MS);
    // Rounded up, so that a prompt of 10 characters counts as 3 tokens and an empty one as 0.
    const promptTokens = Math.ceil(prompt.length / CHARS_PER_TOKEN);
    // The cap is below the default: without `maxTokens` the count is min(100, 50) = 50, while a
    // `maxTokens` of 20 gives 20. With the prompt of 10 characters the total is then 53 or 23.
    const completionTokens = Math.min(params?.maxTokens ?? DEFAULT_MAX_TOKENS, MOST_COMPLETION_TOKENS);
    // A shorter prompt is quoted whole, and the dots follow it all the same.
    const quote = prompt.slice(0, QUOTED_PROMPT_CHARS);
    return {
      text: `[Mock LLM Response] This is a stub response for prompt: "${quote}..."`,
      usage: { promptTokens, completionTokens, totalTokens: promptTokens + completionTokens },
      finishReason: "stop",
    };
  });
}
