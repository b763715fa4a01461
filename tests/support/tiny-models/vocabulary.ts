/** What a token is to the engine. Only visible markup becomes part of a generated text. */
export const TOKEN_KIND = { normal: 1, hidden: 3, visible: 4, byte: 6 } as const;

export type TokenKind = (typeof TOKEN_KIND)[keyof typeof TOKEN_KIND];

const BLANK = "\u2581";

/** The tokens of a model: each byte, the blank, its markup, and whatever its replies need. */
export class Vocabulary {
  readonly tokens: { readonly text: string; readonly kind: TokenKind }[] = [];
  readonly #ids = new Map<string, number>();

  constructor(hiddenMarkup: readonly string[], visibleMarkup: readonly string[] = []) {
    for (let byte = 0; byte < 256; byte++) {
      this.add(`<0x${byte.toString(16).toUpperCase().padStart(2, "0")}>`, TOKEN_KIND.byte);
    }
    this.add(BLANK, TOKEN_KIND.normal);
    for (const markup of hiddenMarkup) this.add(markup, TOKEN_KIND.hidden);
    for (const markup of visibleMarkup) this.add(markup, TOKEN_KIND.visible);
  }

  idOf(text: string): number {
    return this.#ids.get(text)!;
  }

  add(text: string, kind: TokenKind): number {
    if (!this.#ids.has(text)) this.#ids.set(text, this.tokens.push({ text, kind }) - 1);
    return this.idOf(text);
  }

  /** A word that exists already grows by its neighbour, as llama.cpp ends the whole process at two equal tokens. */
  addWords(reply: string): number[] {
    const words: string[] = [];
    let open = "";
    for (const word of reply.replaceAll(" ", BLANK).match(/[\u2581\s]*[^\u2581\s]+/g) ?? []) {
      open += word;
      if (this.#ids.has(open)) continue;
      this.add(open, TOKEN_KIND.normal);
      words.push(open);
      open = "";
    }
    while (this.#ids.has(open) && words.length > 0) open = words.pop() + open;
    return [...words, open].filter((word) => word !== "").map((word) => this.add(word, TOKEN_KIND.normal));
  }
}
