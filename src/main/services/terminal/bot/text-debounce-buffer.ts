import { joinQuestions, type Question } from "./question.ts";

interface PendingTexts {
  readonly questions: readonly Question[];
  readonly lastMessageId: number;
  readonly timer: NodeJS.Timeout;
}

type QuestionReceiver = (sessionKey: string, question: Question, lastMessageId: number) => void;

/** Gathers what is written in quick succession into one question. */
export class TextDebounceBuffer {
  readonly #windowMs: number;
  readonly #onFlush: QuestionReceiver;
  readonly #sessions = new Map<string, PendingTexts>();

  constructor(windowMs: number, onFlush: QuestionReceiver) {
    this.#windowMs = windowMs;
    this.#onFlush = onFlush;
  }

  get pendingCount(): number {
    return this.#sessions.size;
  }

  hasPending(sessionKey: string): boolean {
    return this.#sessions.has(sessionKey);
  }

  add(sessionKey: string, question: Question, messageId: number): void {
    const pending = this.#sessions.get(sessionKey);
    clearTimeout(pending?.timer);
    const timer = setTimeout(() => this.flush(sessionKey), this.#windowMs);
    this.#sessions.set(sessionKey, {
      questions: [...(pending?.questions ?? []), question],
      lastMessageId: messageId,
      timer,
    });
  }

  flush(sessionKey: string): void {
    const pending = this.#sessions.get(sessionKey);
    if (!pending) return;
    clearTimeout(pending.timer);
    this.#sessions.delete(sessionKey);
    this.#onFlush(sessionKey, joinQuestions(pending.questions), pending.lastMessageId);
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
