/** Puts other words for texts that must not be seen. */
export type Replacements = readonly (readonly [text: string, replacement: string])[];

export function replaceHiddenTexts(text: string, replacements: Replacements): string {
  return replacements.reduce((rest, [hidden, replacement]) => rest.replaceAll(hidden, replacement), text);
}

/** Does the same with output that comes in pieces, any of which may end in the middle of such a text. */
export class HiddenTextFilter {
  readonly #replacements: Replacements;
  readonly #emit: (chunk: string) => void;
  #heldBack = "";

  constructor(replacements: Replacements, emit: (chunk: string) => void) {
    this.#replacements = replacements;
    this.#emit = emit;
  }

  readonly write = (chunk: string): void => {
    const text = replaceHiddenTexts(this.#heldBack + chunk, this.#replacements);
    const end = text.length - this.#lengthOfBeginning(text);
    this.#heldBack = text.slice(end);
    if (end > 0) this.#emit(text.slice(0, end));
  };

  flush(): void {
    if (this.#heldBack) this.#emit(this.#heldBack);
    this.#heldBack = "";
  }

  /** How much of the text's end may be the beginning of a hidden one. */
  #lengthOfBeginning(text: string): number {
    const lengths = this.#replacements.map(([hidden]) => {
      let length = Math.min(hidden.length - 1, text.length);
      while (length > 0 && !text.endsWith(hidden.slice(0, length))) length -= 1;
      return length;
    });
    return Math.max(0, ...lengths);
  }
}
