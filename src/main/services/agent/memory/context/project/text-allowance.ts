import { estimateTokens, takeWithin } from "../../../../../libs/estimate-tokens.ts";
import type { TruncationReason } from "../prompt/prompt-contribution.ts";

export interface AllowedText {
  /** How much of the text there is room for, from its beginning. */
  readonly most: number;
  /** Where that isn't all of it. */
  readonly truncationReason?: TruncationReason;
}

/** How much of several texts a prompt takes, one after the other. In characters, and of small models also in tokens. */
export class TextAllowance {
  readonly total: number;
  readonly #perText: number;
  #tokensLeft: number;
  #used = 0;
  #isSpent = false;

  constructor(perText: number, total: number, mostTokens = Number.POSITIVE_INFINITY) {
    this.#perText = perText;
    this.total = total;
    this.#tokensLeft = mostTokens;
  }

  get used(): number {
    return this.#used;
  }

  /** Whether something was left out since all texts together are too long. */
  get isSpent(): boolean {
    return this.#isSpent;
  }

  take(text: string): AllowedText {
    const room = this.#isSpent ? 0 : this.#measureRoomFor(text);
    let most = measure(text, this.#perText);
    let truncationReason: TruncationReason | undefined =
      most < text.length ? "char-cap-truncation" : undefined;
    if (most > room) {
      most = room;
      truncationReason = "total-char-cap-truncation";
      this.#isSpent = true;
    }
    this.#used += most;
    this.#tokensLeft -= estimateTokens(text.slice(0, most));
    return { most, ...(truncationReason && { truncationReason }) };
  }

  #measureRoomFor(text: string): number {
    const chars = measure(text, Math.max(this.total - this.#used, 0));
    return takeWithin(text, { chars, tokens: this.#tokensLeft }).length;
  }
}

/** The length of the beginning that has so many characters, each of which can take two places. */
function measure(text: string, characters: number): number {
  if (text.length <= characters) return text.length;
  return Array.from(text.slice(0, 2 * characters))
    .slice(0, characters)
    .join("").length;
}
