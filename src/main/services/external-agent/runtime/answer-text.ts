/** New words of an answer. */
export interface AnswerWords {
  readonly delta: string;
  /** How many of the last characters they take the place of. */
  readonly replacedLength?: number;
}

/** Makes one text of all messages in which a program answers. After a lost connection it may begin one anew. */
export class AnswerText {
  #messageId: unknown;
  /** Of the message that is being written. */
  #length = 0;
  #replacedLength = 0;

  get length(): number {
    return this.#length;
  }

  /** What is to be told of these words: each message stands apart from the one before. */
  write(messageId: unknown, delta: string): AnswerWords[] {
    const isApart = this.#messageId !== undefined && messageId !== this.#messageId;
    if (isApart) this.#length = 0;
    const replacedLength = this.#replacedLength;
    this.#messageId = messageId;
    this.#length += delta.length;
    this.#replacedLength = 0;
    const words = { delta, ...(replacedLength > 0 && { replacedLength }) };
    return isApart ? [{ delta: "\n\n" }, words] : [words];
  }

  /** The message is whole. */
  finish(): void {
    this.#length = 0;
  }

  /** The message broke off. The next one goes on behind what is kept of it. */
  breakOff(keptLength = 0): void {
    if (this.#length === 0) return;
    this.#replacedLength = this.#length - keptLength;
    this.#length = 0;
    this.#messageId = undefined;
  }
}
