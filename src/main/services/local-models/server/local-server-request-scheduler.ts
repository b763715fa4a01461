import { rejectOnAbort } from "../../../libs/reject-on-abort.ts";
import { ActiveLocalServerRequest } from "./active-local-server-request.ts";
import type {
  LocalServerFailureReason,
  LocalServerRequestIdentity,
  LocalServerRequestLease,
  LocalServerRequestOptions,
  LocalServerRequestPriority,
  LocalServerTerminalReason,
  LocalServerTerminalRecord,
} from "./local-server-request.ts";
import { LocalServerRequestSchedulerError } from "./local-server-request-scheduler-error.ts";
import type { LocalServerSchedulerPolicy } from "./local-server-scheduler-policy.ts";

export interface LocalServerSchedulerSnapshot {
  readonly activeRequestId?: string;
  readonly activeModelId?: string;
  readonly activePriority?: LocalServerRequestPriority;
  readonly queuedForeground: number;
  readonly queuedBackground: number;
  readonly queuedTotal: number;
  readonly policy: LocalServerSchedulerPolicy;
  /** Oldest first. */
  readonly terminalRecords: readonly LocalServerTerminalRecord[];
}

interface LocalServerQueuedRequest {
  readonly identity: LocalServerRequestIdentity;
  readonly callerSignal: AbortSignal | undefined;
  readonly enqueuedAt: number;
  readonly queueDepthAtEnqueue: number;
  resolve(lease: LocalServerRequestLease): void;
  reject(error: Error): void;
  /** Ends its timer and its listener. */
  stopWaiting(): void;
}

const DEFAULT_TERMINAL_RECORD_LIMIT = 50;

const REFUSALS = {
  "cancelled-before-enqueue": "Request was already cancelled before enqueue.",
  saturated: "Managed local-server request queue is full.",
  "queue-timeout": "Managed local-server request timed out while queued.",
  "cancelled-queued": "Managed local-server request was cancelled while queued.",
} satisfies Partial<Record<LocalServerFailureReason, string>>;

/** Lets one request at a time through to the model server that we run, those of the user before all others. */
export class LocalServerRequestScheduler {
  readonly #policy: LocalServerSchedulerPolicy;
  readonly #now: () => number;
  readonly #queues: Readonly<Record<LocalServerRequestPriority, LocalServerQueuedRequest[]>> = {
    foreground: [],
    background: [],
  };
  readonly #terminalRecords: LocalServerTerminalRecord[] = [];
  #sequence = 0;
  #active: ActiveLocalServerRequest | undefined;

  constructor(policy: LocalServerSchedulerPolicy, { now = Date.now }: { readonly now?: () => number } = {}) {
    this.#policy = policy;
    this.#now = now;
  }

  /** Waits for the server. Fails with a `LocalServerRequestSchedulerError`. */
  acquire(options: LocalServerRequestOptions = {}): Promise<LocalServerRequestLease> {
    const { promise, resolve, reject } = Promise.withResolvers<LocalServerRequestLease>();
    const request = this.#createRequest(options, resolve, reject);
    if (request.callerSignal?.aborted) {
      this.#refuse(request, "cancelled-before-enqueue");
    } else if (this.#active && this.#countQueued() >= this.#policy.queueDepth) {
      this.#refuse(request, "saturated");
    } else {
      this.#enqueue(request);
      this.#dispatchNext();
    }
    return promise;
  }

  /**
   * Does one thing with the server. The caller learns of a time-out or cancellation at once; the next request waits until
   * the operation has really ended.
   */
  async schedule<Result>(
    options: LocalServerRequestOptions,
    operation: (lease: LocalServerRequestLease) => PromiseLike<Result> | Result,
  ): Promise<Result> {
    const lease = await this.acquire(options);
    return rejectOnAbort(lease.signal, () => runWithLease(lease, operation));
  }

  getSnapshot(): LocalServerSchedulerSnapshot {
    const active = this.#active;
    return {
      ...(active && { activeRequestId: active.requestId, activePriority: active.priority }),
      ...(active?.modelId !== undefined && { activeModelId: active.modelId }),
      queuedForeground: this.#queues.foreground.length,
      queuedBackground: this.#queues.background.length,
      queuedTotal: this.#countQueued(),
      policy: this.#policy,
      terminalRecords: [...this.#terminalRecords],
    };
  }

  #createRequest(
    { priority = "foreground", kind = "unknown", modelId, abortSignal }: LocalServerRequestOptions,
    resolve: LocalServerQueuedRequest["resolve"],
    reject: LocalServerQueuedRequest["reject"],
  ): LocalServerQueuedRequest {
    this.#sequence += 1;
    const requestId = `local-server-request-${this.#sequence}`;
    return {
      identity: { requestId, priority, kind, ...(modelId !== undefined && { modelId }) },
      callerSignal: abortSignal,
      enqueuedAt: this.#now(),
      queueDepthAtEnqueue: this.#countQueued(),
      resolve,
      reject,
      stopWaiting: () => {},
    };
  }

  #enqueue(request: LocalServerQueuedRequest): void {
    const { identity, callerSignal } = request;
    this.#queues[identity.priority].push(request);
    const abandon = () => this.#abandon(request, "cancelled-queued");
    const timer = setTimeout(() => this.#abandon(request, "queue-timeout"), this.#policy.queueWaitTimeoutMs);
    callerSignal?.addEventListener("abort", abandon, { once: true });
    request.stopWaiting = () => {
      clearTimeout(timer);
      callerSignal?.removeEventListener("abort", abandon);
    };
  }

  #abandon(request: LocalServerQueuedRequest, reason: "queue-timeout" | "cancelled-queued"): void {
    const queue = this.#queues[request.identity.priority];
    const position = queue.indexOf(request);
    if (position < 0) return;
    queue.splice(position, 1);
    request.stopWaiting();
    this.#refuse(request, reason);
    this.#dispatchNext();
  }

  #refuse(request: LocalServerQueuedRequest, reason: keyof typeof REFUSALS): void {
    this.#recordTerminal(request, reason);
    request.reject(new LocalServerRequestSchedulerError(request.identity, reason, REFUSALS[reason]));
  }

  #dispatchNext(): void {
    if (this.#active) return;
    const request = this.#queues.foreground.shift() ?? this.#queues.background.shift();
    if (!request) return;
    request.stopWaiting();
    const activeSince = this.#now();
    const active = new ActiveLocalServerRequest(request.identity, this.#policy, request.callerSignal, {
      onOutcome: (reason) => this.#recordTerminal(request, reason, activeSince),
      onEnd: () => {
        this.#active = undefined;
        this.#dispatchNext();
      },
    });
    this.#active = active;
    request.resolve(active);
  }

  #recordTerminal(
    { identity, enqueuedAt, queueDepthAtEnqueue }: LocalServerQueuedRequest,
    terminalReason: LocalServerTerminalReason,
    activeSince?: number,
  ): void {
    const now = this.#now();
    this.#terminalRecords.push({
      ...identity,
      terminalReason,
      queueDepthAtEnqueue,
      waitDurationMs: Math.max(0, (activeSince ?? now) - enqueuedAt),
      ...(activeSince !== undefined && { activeDurationMs: Math.max(0, now - activeSince) }),
      ...(terminalReason !== "completed" && { errorCategory: terminalReason }),
    });
    const limit = this.#policy.terminalRecordLimit ?? DEFAULT_TERMINAL_RECORD_LIMIT;
    this.#terminalRecords.splice(0, this.#terminalRecords.length - limit);
  }

  #countQueued(): number {
    return this.#queues.foreground.length + this.#queues.background.length;
  }
}

async function runWithLease<Result>(
  lease: LocalServerRequestLease,
  operation: (lease: LocalServerRequestLease) => PromiseLike<Result> | Result,
): Promise<Result> {
  try {
    const result = await operation(lease);
    // An answer that comes after the time-out counts as none.
    lease.signal.throwIfAborted();
    lease.release();
    return result;
  } catch (error) {
    lease.fail(error);
    throw error;
  }
}
