import { expect, it } from "vitest";
import { RateLimitError } from "../../../core/errors/rate-limit-error.ts";
import type { AugmentationTask } from "../../augmentation/jobs/augmentation-job-db.ts";
import type { AugmentationJobContext } from "../../augmentation/jobs/augmentation-runner.ts";
import { textRecord } from "../testing/text-record.ts";
import { serializeEmbedWorkerError } from "../workers/classify-embed-worker-error.ts";
import { EmbeddingRunner } from "./embedding-runner.ts";

it.each([
  ["waits for a model that can't be loaded", "LOCAL_LLAMA_LOAD_ERROR: model load failed", RateLimitError],
  ["blames the texts for anything else", "A vector has no end", "A vector has no end"],
])("%s", async (_case, message, failure) => {
  const serializedError = serializeEmbedWorkerError(new Error(message));
  const runner = new EmbeddingRunner({
    workerPool: { runTask: async () => ({ success: true, result: { serializedError } }) as never },
    secrets: {},
    isWanted: async () => true,
  });
  const context = { executionContext: { getSnapshot: () => ({}) }, abortController: new AbortController() };
  const payload = { provider: "local-llama", modelPath: "a.gguf", records: [textRecord("a")] };
  const task = { taskId: "1", payloadJson: JSON.stringify(payload) } as AugmentationTask;
  const running = runner.executeTask(context as unknown as AugmentationJobContext, task);
  await expect(running).rejects.toThrow(failure);
});
