import type { CooperativeCancelSignal } from "./cooperative-cancel-signal.ts";

const POLL_MS = 50;

export function isCancelled(cancelSignal: CooperativeCancelSignal | undefined): boolean {
  return cancelSignal !== undefined && Atomics.load(cancelSignal.flag, 0) === 1;
}

/** Makes the wish to cancel a task an abort signal, which ends whatever the task is waiting for. */
export class CancellationWatch implements Disposable {
  readonly signal: AbortSignal;
  readonly #cancelSignal: CooperativeCancelSignal | undefined;
  readonly #timer: NodeJS.Timeout | undefined;

  constructor(cancelSignal: CooperativeCancelSignal | undefined, reason?: Error) {
    const controller = new AbortController();
    this.signal = controller.signal;
    this.#cancelSignal = cancelSignal;
    if (!cancelSignal) return;
    const look = () => {
      if (isCancelled(cancelSignal)) controller.abort(reason);
    };
    look();
    this.#timer = setInterval(look, POLL_MS);
    // Whoever cancels also gives notice, which is heard at once.
    const news = Atomics.waitAsync(cancelSignal.flag, 0, 0);
    if (news.async) void news.value.then(look);
  }

  [Symbol.dispose](): void {
    clearInterval(this.#timer);
    if (this.#cancelSignal) Atomics.notify(this.#cancelSignal.flag, 0);
  }
}
