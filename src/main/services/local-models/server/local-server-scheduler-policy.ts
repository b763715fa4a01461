/** How long requests to the model server that we run may wait and last, and how many may wait. */
export interface LocalServerSchedulerPolicy {
  /** How many requests may wait while one is active. */
  readonly queueDepth: number;
  readonly queueWaitTimeoutMs: number;
  /** How long a request may stay active. */
  readonly requestTimeoutMs: number;
  /** How long a stream may be silent. Without it, for as long as the request may last. */
  readonly streamIdleTimeoutMs?: number | undefined;
  /** How many ended requests are kept for diagnostics. */
  readonly terminalRecordLimit?: number | undefined;
}
