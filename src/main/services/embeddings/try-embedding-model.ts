/*
 * Finds out whether an embedding model works by embedding one fixed sentence, and reports either
 * the time taken or a named trouble. A local model is first looked up on disk, while a cloud
 * service needs a key from the request or the stored secrets. Whatever is thrown along the way is
 * turned into a trouble by nameEmbeddingTrouble.
 */
import type { WorkerPoolSubsystem } from "../../core/workers/worker-pool-subsystem.ts";
import type { ModelTrial } from "./embedding-channel-config.ts";
import type { CloudEmbeddingService } from "./operation/embedding-model-choice.ts";
import { nameEmbeddingTrouble } from "./operation/embedding-trouble.ts";
import { createEmbeddingProvider } from "./providers/create-embedding-provider.ts";
import { requireEmbeddingApiKey } from "./query/require-embedding-api-key.ts";
import type { EmbeddingSecretAccess } from "./query/resolve-embedding-api-key.ts";
import { trialWorkerPool } from "./trial-worker-pool.ts";

export interface ModelTrialRequest {
  readonly model: CloudEmbeddingService | "local-llama";
  /** One that is not stored yet. */
  readonly apiKey?: string | undefined;
}

export interface ModelTrialParts {
  readonly workerPool: Pick<WorkerPoolSubsystem, "runTask">;
  readonly secrets: EmbeddingSecretAccess;
  readonly findLocalModel: () => Promise<string | undefined>;
}

/** Nothing of the user's own. */
const SENTENCE = "The bread rises in a warm kitchen.";
const TIMEOUT_MS = 20_000;

/** Has a model embed a sentence. Never fails. */
export async function tryEmbeddingModel(
  { model, apiKey }: ModelTrialRequest,
  { workerPool, secrets, findLocalModel }: ModelTrialParts,
): Promise<ModelTrial> {
  // Taken before the lookups, so the reported duration includes finding the model and the key.
  const startedAt = performance.now();
  try {
    const isLocal = model === "local-llama";
    const modelPath = isLocal ? await findLocalModel() : undefined;
    if (isLocal && !modelPath) return { ok: false, trouble: "model-missing" };
    // The timeout starts when the signal is made here, so the search for a local model doesn't use
    // it up. A key in the request wins over the stored one, even if it is empty, since ?? passes
    // over only null and undefined.
    const provider = createEmbeddingProvider(model, {
      workerPool: trialWorkerPool(workerPool),
      modelPath,
      abortSignal: AbortSignal.timeout(TIMEOUT_MS),
      apiKey: apiKey ?? (await requireEmbeddingApiKey(model, secrets)),
    });
    const vector = await provider.embedQuery(SENTENCE);
    // A model that isn't made for it may give zeros.
    if (!vector.some((value) => value !== 0)) return { ok: false, trouble: "model-unusable" };
    return { ok: true, durationMs: Math.round(performance.now() - startedAt) };
  } catch (error) {
    return { ok: false, trouble: nameEmbeddingTrouble(error) };
  }
}
