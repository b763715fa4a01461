/*
 * Lets tests ask a model file one question through the real worker pool. It reads the file's
 * metadata, derives compatibility and resource policy from them, and hands both to the generator.
 */
import { randomUUID } from "node:crypto";
import type { WorkerPoolSubsystem } from "../../../../core/workers/worker-pool-subsystem.ts";
import { GgufMetadataInspector } from "../../gguf/gguf-metadata-inspector.ts";
import { evaluateUtilityCompatibility } from "../evaluate-utility-compatibility.ts";
import type { UtilityReply } from "../utility-generator.ts";
import type { LocalUtilityRequest } from "../utility-request.ts";
import { WorkerPoolUtilityGenerator } from "../worker-pool-utility-generator.ts";

/** Puts a question to a model on a thread of the pool, whatever the service would say to that. */
export async function askUtilityModel(
  workerPool: WorkerPoolSubsystem,
  modelPath: string,
  prompt: string,
  abortSignal: AbortSignal = new AbortController().signal,
): Promise<UtilityReply> {
  // Serves to work out the limits; the generator sends the model the prompt itself.
  const request: LocalUtilityRequest = {
    taskKind: "summarize",
    input: { text: prompt, contentType: "plain_text" },
    output: { kind: "text" },
  };
  const model = await new GgufMetadataInspector().inspect(modelPath);
  const compatibility = evaluateUtilityCompatibility(request, model);
  // The verdict on compatibility isn't checked here, so the question reaches the worker even for a
  // model that was judged unsuitable.
  const { resourcePolicy } = compatibility;
  return new WorkerPoolUtilityGenerator({ workerPool }).generate({
    request,
    requestId: randomUUID(),
    prompt,
    model,
    compatibility,
    resourcePolicy,
    abortSignal,
  });
}
