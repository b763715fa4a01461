interface PendingTexts {
  readonly texts: readonly string[];
  readonly lastMessageId: number;
  readonly timer: NodeJS.Timeout;
}

type TextReceiver = (sessionKey: string, text: string, lastMessageId: number) => void;

/** Gathers texts that follow each other quickly into one prompt. */
export class TextDebounceBuffer {
  readonly #windowMs: number;
  readonly #onFlush: TextReceiver;
  readonly #sessions = new Map<string, PendingTexts>();

  constructor(windowMs: number, onFlush: TextReceiver) {
    this.#windowMs = windowMs;
    this.#onFlush = onFlush;
  }

  get pendingCount(): number {
    return this.#sessions.size;
  }

  hasPending(sessionKey: string): boolean {
    return this.#sessions.has(sessionKey);
  }

  add(sessionKey: string, text: string, messageId: number): void {
    const pending = this.#sessions.get(sessionKey);
    clearTimeout(pending?.timer);
    const timer = setTimeout(() => this.flush(sessionKey), this.#windowMs);
    this.#sessions.set(sessionKey, {
      texts: [...(pending?.texts ?? []), text],
      lastMessageId: messageId,
      timer,
    });
  }

  flush(sessionKey: string): void {
    const pending = this.#sessions.get(sessionKey);
    if (!pending) return;
    clearTimeout(pending.timer);
    this.#sessions.delete(sessionKey);
    this.#onFlush(sessionKey, pending.texts.join("\n"), pending.lastMessageId);
  }

  flushAll(): void {
    for (const sessionKey of Array.from(this.#sessions.keys())) this.flush(sessionKey);
  }

  /** Drops what is pending. */
  dispose(): void {
    for (const { timer } of this.#sessions.values()) clearTimeout(timer);
    this.#sessions.clear();
  }
}
