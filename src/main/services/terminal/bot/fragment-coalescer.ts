import type { TextEvent } from "./inbound-event.ts";

/** Telegram's programs cut a long text at 4,096 characters, or a little earlier at a blank. */
const MIN_CUT_LENGTH = 4_000;

interface HeldText {
  readonly event: TextEvent;
  /** That of the newest part. */
  readonly lastMessageId: number;
  readonly timer: NodeJS.Timeout;
}

/** Joins the messages into which Telegram cuts a very long text. */
export class FragmentCoalescer {
  readonly #windowMs: number;
  readonly #onReady: (sessionKey: string, event: TextEvent) => void;
  readonly #held = new Map<string, HeldText>();

  constructor(windowMs: number, onReady: (sessionKey: string, event: TextEvent) => void) {
    this.#windowMs = windowMs;
    this.#onReady = onReady;
  }

  get pendingCount(): number {
    return this.#held.size;
  }

  process(sessionKey: string, event: TextEvent): void {
    const joined = this.#joinWithHeld(sessionKey, event);
    if (event.text.length < MIN_CUT_LENGTH) {
      this.#onReady(sessionKey, joined);
    } else {
      const timer = setTimeout(() => this.#release(sessionKey), this.#windowMs);
      this.#held.set(sessionKey, { event: joined, lastMessageId: event.messageId, timer });
    }
  }

  flushAll(): void {
    for (const sessionKey of Array.from(this.#held.keys())) this.#release(sessionKey);
  }

  /** Drops what is held. */
  dispose(): void {
    for (const { timer } of this.#held.values()) clearTimeout(timer);
    this.#held.clear();
  }

  #joinWithHeld(sessionKey: string, event: TextEvent): TextEvent {
    const held = this.#held.get(sessionKey);
    if (!held) return event;
    if (!isContinuation(held, event)) {
      this.#release(sessionKey);
      return event;
    }
    clearTimeout(held.timer);
    this.#held.delete(sessionKey);
    return { ...held.event, text: held.event.text + event.text };
  }

  #release(sessionKey: string): void {
    const held = this.#held.get(sessionKey);
    if (!held) return;
    clearTimeout(held.timer);
    this.#held.delete(sessionKey);
    this.#onReady(sessionKey, held.event);
  }
}

function isContinuation({ event, lastMessageId }: HeldText, next: TextEvent): boolean {
  return (
    next.userId === event.userId &&
    next.chatId === event.chatId &&
    next.messageId === lastMessageId + 1 &&
    next.forwardedFrom === event.forwardedFrom
  );
}
