export type LocalServerRequestPriority = "foreground" | "background";

export type LocalServerTerminalReason = "completed" | LocalServerFailureReason;

export type LocalServerFailureReason =
  | "cancelled-before-enqueue"
  | "saturated"
  | "queue-timeout"
  | "cancelled-queued"
  | "request-timeout"
  | "stream-idle-timeout"
  | "cancelled-active"
  | "failed";

export interface LocalServerRequestOptions {
  readonly priority?: LocalServerRequestPriority;
  /** What is done, for diagnostics. */
  readonly kind?: string;
  readonly modelId?: string;
  readonly abortSignal?: AbortSignal;
}

export interface LocalServerRequestIdentity {
  readonly requestId: string;
  readonly priority: LocalServerRequestPriority;
  readonly kind: string;
  readonly modelId?: string;
}

/** The right to use the server. Whoever holds it stops when `signal` fires, and gives it back by `release` or `fail`. */
export interface LocalServerRequestLease extends LocalServerRequestIdentity {
  readonly signal: AbortSignal;
  startStreamIdleTimer(): void;
  markStreamActivity(): void;
  release(): void;
  fail(error: unknown, reason?: LocalServerFailureReason): void;
}

/** How a request ended. It holds nothing of what was asked or answered. */
export interface LocalServerTerminalRecord extends LocalServerRequestIdentity {
  readonly terminalReason: LocalServerTerminalReason;
  readonly queueDepthAtEnqueue: number;
  readonly waitDurationMs: number;
  /** Absent for a request that never became active. */
  readonly activeDurationMs?: number;
  readonly errorCategory?: LocalServerFailureReason;
}
