import type { TruncationReason } from "../prompt/prompt-contribution.ts";

export interface AllowedText {
  readonly text: string;
  /** Where not all of it was allowed. */
  readonly truncationReason?: TruncationReason;
}

/** How much of several texts a prompt takes, one after the other. In characters. */
export class TextAllowance {
  readonly total: number;
  readonly #perText: number;
  #used = 0;
  #isSpent = false;

  constructor(perText: number, total: number) {
    this.#perText = perText;
    this.total = total;
  }

  get used(): number {
    return this.#used;
  }

  /** Whether something was left out since all texts together are too long. */
  get isSpent(): boolean {
    return this.#isSpent;
  }

  /** Nothing once there is no room left. */
  take(source: string): AllowedText | undefined {
    const room = this.total - this.#used;
    if (room <= 0) this.#isSpent = true;
    if (this.#isSpent) return undefined;
    let text = source;
    let truncationReason: TruncationReason | undefined;
    if (text.length > this.#perText) {
      text = cut(text, this.#perText);
      truncationReason = "char-cap-truncation";
    }
    if (text.length > room) {
      text = cut(text, room);
      truncationReason = "total-char-cap-truncation";
      this.#isSpent = true;
    }
    this.#used += text.length;
    return { text, ...(truncationReason && { truncationReason }) };
  }
}

/** A character that takes two places stays whole. */
function cut(text: string, characters: number): string {
  return Array.from(text.slice(0, 2 * characters))
    .slice(0, characters)
    .join("");
}
