import { hasTooMuchMarkup } from "../../../../../../../../shared/markdown/has-too-much-markup.ts";
import { type FormatNote, listNotes, withoutNotes } from "./left-out-formats.ts";
import { ParagraphWriter } from "./paragraph-writer.ts";

/** The text of a mail with the formats that its markdown leaves out. */
export class FormattedText {
  readonly #text: string;
  readonly #notes: readonly FormatNote[];
  readonly #writer = new ParagraphWriter();
  #nextNote = 0;
  #end = 0;

  constructor(noted: string) {
    this.#text = withoutNotes(noted);
    this.#notes = listNotes(noted);
  }

  /** One of its paragraphs as it was formatted, if that says more. To be asked for in their order. */
  writeParagraph(paragraph: string): string | undefined {
    const start = this.#text.indexOf(paragraph, this.#end);
    if (start < 0) {
      // Something was taken out of it. To look for all that follows could take forever.
      this.#end = this.#text.length;
      return undefined;
    }
    this.#end = start + paragraph.length;
    const written = this.#write(start);
    return written === paragraph || hasTooMuchMarkup(written) ? undefined : written;
  }

  #write(start: number): string {
    let from = start;
    while (this.#isNoted()) {
      const { sign, at } = this.#notes[this.#nextNote]!;
      if (at > from) {
        this.#writer.add(this.#text.slice(from, at));
        from = at;
      }
      this.#writer.follow(sign);
      this.#nextNote += 1;
    }
    this.#writer.add(this.#text.slice(from, this.#end));
    return this.#writer.end();
  }

  /** Whether the next note belongs to the paragraph. */
  #isNoted(): boolean {
    const { sign, at = Number.POSITIVE_INFINITY } = this.#notes[this.#nextNote] ?? {};
    return at < this.#end || (at === this.#end && sign === undefined);
  }
}
