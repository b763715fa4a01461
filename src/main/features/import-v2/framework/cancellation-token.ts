import { ImportError, ImportErrorCode } from "./import-error.ts";

export type CancellationListener = (reason: string | undefined) => void;

/** Tells everybody who works on an import, once, that it is to stop. */
export class CancellationToken {
  #cancelled = false;
  #reason: string | undefined;
  #listeners: readonly CancellationListener[] = [];

  get cancelled(): boolean {
    return this.#cancelled;
  }

  get reason(): string | undefined {
    return this.#reason;
  }

  /** The listeners must not throw: the later ones would not be called. */
  cancel(reason?: string): void {
    if (this.#cancelled) return;
    this.#cancelled = true;
    this.#reason = reason;
    for (const listener of this.#listeners) listener(reason);
  }

  /** Calls the listener at once when it comes too late. Returns how to take it back. */
  onCancel(listener: CancellationListener): () => void {
    if (this.#cancelled) {
      callSafely(listener, this.#reason);
      return () => {};
    }
    this.#listeners = [...this.#listeners, listener];
    let registered = true;
    return () => {
      if (!registered) return;
      registered = false;
      this.#listeners = this.#listeners.toSpliced(this.#listeners.indexOf(listener), 1);
    };
  }

  throwIfCancelled(): void {
    if (this.#cancelled) {
      throw new ImportError(ImportErrorCode.CANCELLED, this.#reason ?? "Operation cancelled");
    }
  }
}

function callSafely(listener: CancellationListener, reason: string | undefined): void {
  try {
    listener(reason);
  } catch {
    // Whoever starts to wait after the cancellation must not fail because of its own clean-up.
  }
}
