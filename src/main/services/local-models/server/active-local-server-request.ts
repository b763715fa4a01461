import type {
  LocalServerFailureReason,
  LocalServerRequestIdentity,
  LocalServerRequestLease,
  LocalServerRequestPriority,
  LocalServerTerminalReason,
} from "./local-server-request.ts";
import { LocalServerRequestSchedulerError } from "./local-server-request-scheduler-error.ts";
import type { LocalServerSchedulerPolicy } from "./local-server-scheduler-policy.ts";

export interface ActiveRequestListener {
  /** Once, as soon as the outcome is known: the holder may take its time to stop. */
  onOutcome(reason: LocalServerTerminalReason): void;
  /** Once, when the holder gives the lane back. */
  onEnd(): void;
}

/** A request while it has the server for itself. */
export class ActiveLocalServerRequest implements LocalServerRequestLease {
  readonly requestId: string;
  readonly priority: LocalServerRequestPriority;
  readonly kind: string;
  readonly modelId?: string;
  readonly #policy: LocalServerSchedulerPolicy;
  readonly #callerSignal: AbortSignal | undefined;
  readonly #listener: ActiveRequestListener;
  readonly #controller = new AbortController();
  readonly #requestTimer: NodeJS.Timeout;
  #streamIdleTimer: NodeJS.Timeout | undefined;
  #outcome: LocalServerTerminalReason | undefined;
  #hasEnded = false;

  constructor(
    identity: LocalServerRequestIdentity,
    policy: LocalServerSchedulerPolicy,
    callerSignal: AbortSignal | undefined,
    listener: ActiveRequestListener,
  ) {
    this.requestId = identity.requestId;
    this.priority = identity.priority;
    this.kind = identity.kind;
    if (identity.modelId !== undefined) this.modelId = identity.modelId;
    this.#policy = policy;
    this.#callerSignal = callerSignal;
    this.#listener = listener;
    this.#requestTimer = setTimeout(
      () => this.#giveUp("request-timeout", "Managed local-server request timed out while active."),
      policy.requestTimeoutMs,
    );
    callerSignal?.addEventListener("abort", this.#followCaller, { once: true });
  }

  get signal(): AbortSignal {
    return this.#controller.signal;
  }

  startStreamIdleTimer(): void {
    const { streamIdleTimeoutMs } = this.#policy;
    if (streamIdleTimeoutMs === undefined || this.#hasEnded) return;
    clearTimeout(this.#streamIdleTimer);
    this.#streamIdleTimer = setTimeout(() => {
      this.#streamIdleTimer = undefined;
      this.#giveUp("stream-idle-timeout", "Managed local-server stream went idle.");
    }, streamIdleTimeoutMs);
  }

  markStreamActivity(): void {
    this.#streamIdleTimer?.refresh();
  }

  release(): void {
    this.#end("completed");
  }

  fail(error: unknown, reason?: LocalServerFailureReason): void {
    this.#end(reason ?? (this.signal.aborted ? "cancelled-active" : reasonOf(error)));
  }

  readonly #followCaller = () => {
    this.#settle("cancelled-active");
    this.#controller.abort(this.#callerSignal?.reason);
  };

  #giveUp(reason: LocalServerFailureReason, message: string): void {
    this.#settle(reason);
    this.#controller.abort(new LocalServerRequestSchedulerError(this, reason, message));
  }

  // A time-out stays the reason, whatever the holder reports afterwards.
  #settle(reason: LocalServerTerminalReason): void {
    if (this.#outcome) return;
    this.#outcome = reason;
    this.#listener.onOutcome(reason);
  }

  #end(reason: LocalServerTerminalReason): void {
    if (this.#hasEnded) return;
    this.#hasEnded = true;
    clearTimeout(this.#requestTimer);
    clearTimeout(this.#streamIdleTimer);
    this.#streamIdleTimer = undefined;
    this.#callerSignal?.removeEventListener("abort", this.#followCaller);
    this.#settle(reason);
    this.#listener.onEnd();
  }
}

function reasonOf(error: unknown): LocalServerFailureReason {
  return error instanceof LocalServerRequestSchedulerError ? error.terminalReason : "failed";
}
