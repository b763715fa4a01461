import type { WorkerPoolSubsystem } from "../../core/workers/worker-pool-subsystem.ts";
import { type GgufPathCheck, validateGgufPath } from "../local-models/validate-gguf-path.ts";
import { createEmbeddingProvider } from "./providers/create-embedding-provider.ts";
import { trialWorkerPool } from "./trial-worker-pool.ts";

export const GIVES_NO_EMBEDDINGS = "the model gives no embeddings";

/** Whether a file can take the place of the model in use: searches go to the new one from the moment it is stored. */
export async function checkEmbeddingModelFile(
  path: string,
  workerPool: Pick<WorkerPoolSubsystem, "runTask">,
): Promise<GgufPathCheck> {
  const check = await validateGgufPath(path);
  if (!check.ok) return check;
  try {
    const provider = createEmbeddingProvider("local-llama", {
      modelPath: check.realpath,
      workerPool: trialWorkerPool(workerPool),
    });
    if ((await provider.embedQuery("probe")).length > 0) return check;
  } catch {
    // The worker has told the log why.
  }
  return { ok: false, error: GIVES_NO_EMBEDDINGS };
}
