import { type CooperativeCancelSignal, requestCooperativeCancel } from "./cooperative-cancel-signal.ts";
import type { WorkerPoolPayload } from "./worker-payload.ts";

/** Follows one task from its arrival to its end. Its aborted signal is what marks it as cancelled. */
export class ActiveTaskTracker {
  readonly taskId: string;
  readonly poolType: string;
  readonly correlationId: string | undefined;
  /** When it arrived and, once it runs, when it began. */
  startTime = Date.now();
  readonly abortController = new AbortController();
  readonly completionPromise: Promise<void>;
  readonly resolveCompletion: () => void;
  readonly #cancelSignal: CooperativeCancelSignal | undefined;

  constructor({ taskId, poolType, metadata }: WorkerPoolPayload, cancelSignal?: CooperativeCancelSignal) {
    this.taskId = taskId;
    this.poolType = poolType;
    this.correlationId = metadata?.correlationId;
    this.#cancelSignal = cancelSignal;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.completionPromise = promise;
    this.resolveCompletion = resolve;
  }

  /** Whether the worker ends the task by itself. Its thread must live on: it holds a loaded model. */
  get isCooperative(): boolean {
    return this.#cancelSignal !== undefined;
  }

  get isCancelled(): boolean {
    return this.abortController.signal.aborted;
  }

  readonly requestCancellation = (): void => {
    if (this.#cancelSignal) requestCooperativeCancel(this.#cancelSignal);
    this.abortController.abort();
  };
}
