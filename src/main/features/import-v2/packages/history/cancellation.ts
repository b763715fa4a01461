/** Tells long work to end, as an `AbortSignal` does. Threads that share memory can't share one of those. */
export interface Cancellation {
  throwIfAborted(): void;
}
