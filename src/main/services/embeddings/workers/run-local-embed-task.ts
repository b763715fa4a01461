/*
 * Serves local embedding tasks from one set of models that the thread's tasks share. A task
 * disposes of the models, embeds and stores, or embeds and answers the vectors. Cancellation is
 * polled between texts and shortens the answer instead of throwing.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { isCancelled } from "../../../core/workers/cancellation-watch.ts";
import type {
  LocalEmbedInferenceResult,
  LocalEmbedInferenceTask,
  LocalEmbedResult,
  LocalEmbedTask,
} from "../local-embed-task.ts";
import { embedAndPersist } from "./embed-and-persist.ts";
import { LocalEmbedModels } from "./local-embed-models.ts";

/**
 * Lives as long as the module, so a loaded model can serve later tasks.
 */
const models = new LocalEmbedModels();

/** Does what a worker of the "localEmbed" pool is asked for. */
export async function runLocalEmbedTask(
  task: LocalEmbedTask,
  taskId: string,
  logger: NamedLogger,
): Promise<LocalEmbedResult> {
  // Comes before the check of `modelPath`, which disposing doesn't need.
  if (task.kind === "dispose") return models.dispose(logger);
  if (!task.modelPath) throw new Error("LOCAL_LLAMA_NO_MODEL: modelPath is required");
  if (task.kind === "embed-and-persist") return embedAndPersist(task, taskId, models, logger);
  return runInference(task, taskId, logger);
}

/** A cancelled task answers fewer vectors than it had texts. */
async function runInference(
  { texts, modelPath, gpuLayers, cancelSignal }: LocalEmbedInferenceTask,
  taskId: string,
  logger: NamedLogger,
): Promise<LocalEmbedInferenceResult> {
  const startedAt = performance.now();
  // Avoids loading a model for nothing. The dimensions are those of a model already loaded, or 0.
  if (texts.length === 0 || isCancelled(cancelSignal)) {
    const { dimensions = 0, preNormalized = false } = models.loaded ?? {};
    return { kind: "inference", embeddings: [], dimensions, modelPath, durationMs: 0, preNormalized };
  }
  return models.withModel(modelPath, gpuLayers, logger, async (model) => {
    const embeddings: number[][] = [];
    for (const text of texts) {
      // Vectors keep the order of the texts. If the third of five is in progress at cancellation,
      // it is still added and three come back.
      if (isCancelled(cancelSignal)) break;
      embeddings.push(await model.embed(text, logger));
    }
    const { dimensions, preNormalized } = model;
    const durationMs = Math.round(performance.now() - startedAt);
    logger.info("Local embed batch complete", {
      event: "embed-batch",
      arm: "inference",
      taskId,
      count: embeddings.length,
      dimensions,
      durationMs,
    });
    return {
      kind: "inference",
      embeddings,
      dimensions,
      modelPath: model.modelPath,
      durationMs,
      preNormalized,
    };
  });
}
