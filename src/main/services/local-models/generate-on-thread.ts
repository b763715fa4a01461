/*
 * Hands a payload to a worker pool and waits for the answer, but stops waiting as soon as the call
 * is aborted. Aborts, failures that the worker reports and results of the wrong kind become errors
 * that begin with `failureCode`. A rejection without an abort is passed on unchanged.
 */
import type { WorkerPoolPayload } from "../../core/workers/worker-payload.ts";
import type { WorkerPoolSubsystem } from "../../core/workers/worker-pool-subsystem.ts";
import { rejectOnAbort } from "../../libs/reject-on-abort.ts";
import type { ModelDisposal } from "./chat-models/chat-models.ts";

export type ModelThreads = Pick<WorkerPoolSubsystem, "runTask">;

interface GenerationOptions {
  /** Begins every error. */
  readonly failureCode: string;
  /**
   * Follows the failure code when a call was cancelled, as in "LOCAL_GEMMA_RUNTIME_ERROR:
   * LOCAL_GEMMA_ABORTED: generation cancelled".
   */
  readonly abortedCode: string;
  readonly abortSignal?: AbortSignal | undefined;
}

/** Has a thread with a loaded model answer. A cancelled call fails at once, also while the thread is busy with others. */
export async function generateOnThread<Answer extends { readonly kind: "generate" }>(
  threads: ModelThreads,
  payload: WorkerPoolPayload,
  { failureCode, abortedCode, abortSignal = new AbortController().signal }: GenerationOptions,
): Promise<Answer> {
  const fail = (reason: string, cause?: unknown) => new Error(`${failureCode}: ${reason}`, { cause });
  if (abortSignal.aborted) throw fail(`${abortedCode}: generation cancelled before start`);
  const task = threads.runTask<Answer | ModelDisposal>(payload, {
    abortSignal,
    cancellationMode: "cooperative",
  });
  const { success, result, error } = await rejectOnAbort(abortSignal, () => task).catch((cause) => {
    // Goes by the signal and not by the kind of error, so whatever rejects after an abort is
    // reported as a cancellation, with the error as its cause.
    throw abortSignal.aborted ? fail(`${abortedCode}: generation cancelled`, cause) : cause;
  });
  // An empty message also falls back to the general one, because of `||`.
  if (!success || !result) throw fail(error?.message || "unknown worker failure");
  if (result.kind !== "generate") throw fail(`expected generate result, got ${result.kind}`);
  return result;
}
