const QUOTE = 34;
const COMMA = 44;
const LINE_FEED = 10;
const CARRIAGE_RETURN = 13;

/**
 * Splits CSV text into records in a fraction of the time that the CSV library takes. Each character of the text stands for
 * a byte of the file, so that positions in one are positions in the other.
 */
export class CsvText {
  readonly #text: string;
  /** Whether the file ends here. Otherwise the last record may still go on. */
  readonly #isLast: boolean;
  #isAscii: boolean | undefined;
  #position = 0;

  constructor(text: string, isLast: boolean) {
    this.#text = text;
    this.#isLast = isLast;
  }

  /** Behind the last record that was read whole. */
  get position(): number {
    return this.#position;
  }

  /** Nothing when no whole record is left. */
  nextRecord(): string[] | undefined {
    const text = this.#text;
    const fields: string[] = [];
    let start = this.#position;
    if (start >= text.length) return undefined;
    // biome-ignore lint/suspicious/noControlCharactersInRegex: the range of ASCII begins with them.
    this.#isAscii ??= !/[^\x00-\x7F]/.test(text);
    while (true) {
      const isQuoted = text.charCodeAt(start) === QUOTE;
      const end = isQuoted ? this.#findQuotedEnd(start + 1) : this.#findEnd(start);
      if (end === undefined) return undefined;
      const field = isQuoted ? unquote(text.slice(start + 1, end - 1)) : text.slice(start, end);
      fields.push(this.#isAscii ? field : Buffer.from(field, "latin1").toString());
      const next = text.charCodeAt(end) === CARRIAGE_RETURN ? end + 1 : end;
      start = next + 1;
      const separator = text.charCodeAt(next);
      if (separator === COMMA) continue;
      if (separator !== LINE_FEED && next < text.length) throw new Error("Invalid closing quote");
      this.#position = Math.min(start, text.length);
      return fields;
    }
  }

  /** The next record as it is written. */
  nextRawRecord(): string | undefined {
    const text = this.#text;
    const start = this.#position;
    let isQuoted = false;
    for (let index = start; index < text.length; index += 1) {
      const code = text.charCodeAt(index);
      if (code === QUOTE) isQuoted = !isQuoted;
      else if (code === LINE_FEED && !isQuoted) return this.#takeTo(index + 1);
    }
    return this.#isLast && start < text.length ? this.#takeTo(text.length) : undefined;
  }

  #takeTo(end: number): string {
    const record = this.#text.slice(this.#position, end);
    this.#position = end;
    return record;
  }

  #findEnd(start: number): number | undefined {
    const text = this.#text;
    let end = start;
    for (; end < text.length; end += 1) {
      const code = text.charCodeAt(end);
      if (code === COMMA) return end;
      if (code === LINE_FEED) {
        return end > start && text.charCodeAt(end - 1) === CARRIAGE_RETURN ? end - 1 : end;
      }
    }
    return this.#isLast ? end : undefined;
  }

  /** The place behind the closing quote. */
  #findQuotedEnd(start: number): number | undefined {
    const text = this.#text;
    let quote = text.indexOf('"', start);
    while (quote !== -1 && text.charCodeAt(quote + 1) === QUOTE) quote = text.indexOf('"', quote + 2);
    // Before the end of the text, nobody can tell a closing quote from the first half of a doubled one.
    if (quote !== -1 && (this.#isLast || quote + 2 < text.length)) return quote + 1;
    if (this.#isLast) throw new Error("Quote not closed");
    return undefined;
  }
}

function unquote(text: string): string {
  return text.includes('"') ? text.replaceAll('""', '"') : text;
}
