import type { QuotedRow } from "../open-quotes.ts";
import { listDepthOf } from "../text-depth.ts";

interface OpenElement {
  readonly depth: number;
  readonly textDepth: number;
  /** The id of a quotation. Every other element is an item of a list. */
  readonly quote?: number;
  readonly end: string;
}

const ITEM = /^<(?:ul|ol)\b.*(<\/li><\/(?:ul|ol)>)$/s;

/** Puts the texts of a note into the items and quotations to which they belong. */
export class NoteOutline {
  readonly #write: (markup: string) => void;
  readonly #open: OpenElement[] = [];

  constructor(write: (markup: string) => void) {
    this.#write = write;
  }

  add(row: QuotedRow, element: string): void {
    const { depth, quotes = [] } = row;
    const [, end] = ITEM.exec(element) ?? [];
    const textDepth = end !== undefined || this.#open.length > 0 ? listDepthOf(row) : 0;
    const isLeft = (around: OpenElement) =>
      around.quote === undefined
        ? depth < around.depth || (depth === around.depth && textDepth <= around.textDepth)
        : !quotes.includes(around.quote);
    const left = this.#open.findIndex(isLeft);
    if (left >= 0) this.#close(left);
    for (const quote of quotes) {
      if (this.#open.some((around) => around.quote === quote)) continue;
      this.#writeLine("<blockquote>");
      this.#open.push({ depth, textDepth, quote, end: "</blockquote>" });
    }
    if (end === undefined) {
      this.#writeLine(element);
      return;
    }
    // What lies below an item follows within it.
    this.#write(element.slice(0, -end.length));
    this.#open.push({ depth, textDepth, end });
  }

  end(): void {
    this.#close(0);
  }

  #close(from: number): void {
    while (this.#open.length > from) this.#writeLine(this.#open.pop()!.end);
  }

  // Within an item, readers take line ends for a part of its code.
  #writeLine(markup: string): void {
    const isInItem = this.#open.some(({ quote }) => quote === undefined);
    this.#write(isInItem ? markup : `${markup}\n`);
  }
}
