import type { DocumentRow } from "../../working-database/rows.ts";
import { textOf } from "../exported-tree.ts";
import { isQuote } from "../open-quotes.ts";
import { textDepthOf } from "../text-depth.ts";
import type { MarkdownWriter } from "./markdown-writer.ts";

interface Enclosing {
  readonly depth: number;
  readonly textDepth: number;
  /** What the lines of everything within begin with. */
  readonly margin: string;
}

const LIST_MARKER = /^(?:[-*+]|\d{1,9}[.)])\s+/;
/** Items of documents all lie directly in them. How deep they are in their list shows in their blanks. */
const ITEM_INDENTATION = /^ +(?=(?:[-*+]|\d{1,9}[.)])\s)/;
const LOOSE_MARGIN = "  ";

/** Writes blocks one below the other, such that Markdown sees the same list, quotation or text in them. */
export class OutlineWriter {
  readonly #document: MarkdownWriter;
  readonly #baseDepth: number;
  /** Each block is an item of a list, as in outliners. */
  readonly #isOutline: boolean;
  readonly #enclosing: Enclosing[] = [];
  #quote: DocumentRow | undefined;
  #followsItem = false;

  constructor(document: MarkdownWriter, baseDepth: number, isOutline = false) {
    this.#document = document;
    this.#baseDepth = baseDepth;
    this.#isOutline = isOutline;
  }

  add(row: DocumentRow): void {
    this.#endQuote(row.depth);
    // Its text is repeated by the blocks in it.
    if (isQuote(row)) this.#quote = row;
    else this.#write(row);
  }

  /** Writes a block by itself, for instance a heading. */
  addLine(text: string): void {
    this.end();
    this.#enclosing.length = 0;
    this.#document.gap();
    this.#document.write(text);
    this.#followsItem = false;
  }

  end(): void {
    this.#endQuote(0);
  }

  #endQuote(nextDepth: number): void {
    const quote = this.#quote;
    if (!quote) return;
    this.#quote = undefined;
    if (nextDepth <= quote.depth) {
      this.#write(quote);
      return;
    }
    const marginAround = this.#marginAt(quote);
    // Within the one before it, this would be a part of that one.
    this.#document.gap(marginAround);
    this.#enclosing.push({ depth: quote.depth, textDepth: textDepthOf(quote), margin: `${marginAround}> ` });
  }

  #write(row: DocumentRow): void {
    const written = textOf(row).trimEnd();
    const indentation = ITEM_INDENTATION.exec(written)?.[0].length ?? 0;
    const text = withoutIndentation(written, indentation);
    if (text === "") return;
    const margin = this.#marginAt(row, indentation);
    const marker = this.#isOutline ? "- " : LIST_MARKER.exec(text)?.[0];
    if (!(marker && this.#followsItem)) this.#document.gap(margin);
    this.#followsItem = marker !== undefined;
    if (marker === undefined) {
      this.#document.write(text, margin);
      return;
    }
    const within = margin + " ".repeat(marker.length);
    if (this.#isOutline) this.#document.write(text, within, margin + marker);
    else this.#document.write(text, margin);
    this.#enclosing.push({ depth: row.depth, textDepth: textDepthOf(row) + indentation, margin: within });
  }

  // Four blanks would make code of a text that is in no list.
  #marginAt(row: DocumentRow, indentation = 0): string {
    const textDepth = this.#enclosing.length > 0 ? textDepthOf(row) + indentation : 0;
    for (let last = this.#enclosing.at(-1); last; last = this.#enclosing.at(-1)) {
      if (row.depth > last.depth || (row.depth === last.depth && textDepth > last.textDepth))
        return last.margin;
      this.#enclosing.pop();
    }
    return row.depth > this.#baseDepth ? LOOSE_MARGIN : "";
  }
}

function withoutIndentation(text: string, length: number): string {
  return length === 0 ? text : text.replace(new RegExp(`^ {1,${length}}`, "gm"), "");
}
