import { rejectOnAbort } from "../../../libs/reject-on-abort.ts";
import { deriveModel } from "../derive-model.ts";
import type {
  ModelCallOptions,
  ModelStreamPart,
  ModelStreamResult,
  ProviderModel,
} from "../language-model.ts";
import type { LocalServerRequestLease, LocalServerRequestPriority } from "./local-server-request.ts";
import type { LocalServerRequestScheduler } from "./local-server-request-scheduler.ts";

export interface SchedulerLeaseOptions {
  readonly scheduler: LocalServerRequestScheduler;
  readonly priority?: LocalServerRequestPriority;
}

/** A model each of whose calls waits for its turn at the server. */
export function wrapModelWithSchedulerLease(
  model: ProviderModel,
  { scheduler, priority = "foreground" }: SchedulerLeaseOptions,
): ProviderModel {
  const { modelId } = model;
  const describe = (kind: string, { abortSignal }: ModelCallOptions) => ({
    priority,
    kind,
    modelId,
    ...(abortSignal && { abortSignal }),
  });
  return deriveModel(model, {
    doGenerate: (options) =>
      scheduler.schedule(describe("generate", options), ({ signal }) =>
        model.doGenerate({ ...options, abortSignal: signal }),
      ),
    async doStream(options) {
      const lease = await scheduler.acquire(describe("stream", options));
      return rejectOnAbort(lease.signal, () => startStream(model, options, lease));
    },
  });
}

async function startStream(
  model: ProviderModel,
  options: ModelCallOptions,
  lease: LocalServerRequestLease,
): Promise<ModelStreamResult> {
  const { signal } = lease;
  try {
    const result = await model.doStream({ ...options, abortSignal: signal });
    if (signal.aborted) {
      await result.stream.cancel(signal.reason);
      throw signal.reason;
    }
    return { ...result, stream: wrapStreamWithLease(result.stream, lease) };
  } catch (error) {
    lease.fail(error);
    throw error;
  }
}

/** The same stream, whose end gives back the lease: whether it is read to its end, abandoned or cut off. */
export function wrapStreamWithLease(
  inner: ReadableStream<ModelStreamPart>,
  lease: LocalServerRequestLease,
): ReadableStream<ModelStreamPart> {
  const { signal } = lease;
  const reader = inner.getReader();
  let hasEnded = false;
  let abort = () => {};

  /** Whether this is the end: it comes only once. */
  function end(): boolean {
    if (hasEnded) return false;
    hasEnded = true;
    signal.removeEventListener("abort", abort);
    return true;
  }

  lease.startStreamIdleTimer();
  return new ReadableStream({
    start(controller) {
      abort = () => {
        if (!end()) return;
        controller.error(signal.reason);
        void stop(reader, signal.reason).then(() => lease.fail(signal.reason));
      };
      if (signal.aborted) abort();
      else signal.addEventListener("abort", abort, { once: true });
    },
    async pull(controller) {
      lease.markStreamActivity();
      try {
        const { done, value } = await reader.read();
        if (hasEnded) return;
        lease.markStreamActivity();
        if (!done) return controller.enqueue(value);
        end();
        lease.release();
        controller.close();
      } catch (error) {
        if (!end()) return;
        lease.fail(error);
        controller.error(error);
      }
    },
    async cancel(reason = new Error("Local server stream cancelled by consumer.")) {
      if (!end()) return;
      await stop(reader, reason);
      lease.fail(reason, "cancelled-active");
    },
  });
}

// A stream that has failed already refuses to be cancelled, and has stopped all the same.
async function stop(reader: ReadableStreamDefaultReader<unknown>, reason: unknown): Promise<void> {
  await reader.cancel(reason).catch(() => {});
}
