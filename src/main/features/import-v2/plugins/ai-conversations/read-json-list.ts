import { UnusableExportError } from "../../shared/unusable-export-error.ts";

const QUOTE = 0x22;
const BACKSLASH = 0x5c;
const COMMA = 0x2c;
const OPENING = new Set([0x5b, 0x7b]);
const CLOSING = new Set([0x5d, 0x7d]);
const LIST_START = 0x5b;
/** Blanks, line ends and the byte order mark. */
const IGNORED = new Set([0x20, 0x09, 0x0a, 0x0d, 0xef, 0xbb, 0xbf]);

/**
 * The items of the list that a JSON file holds, one by one: the file may be longer than any text can be. The exporter is
 * whom the user knows the file from.
 */
export async function* readJsonList(
  chunks: AsyncIterable<Uint8Array>,
  exporter: string,
  itemName = "conversation",
): AsyncGenerator<unknown> {
  const splitter = new JsonListSplitter(exporter, itemName);
  for await (const chunk of chunks) yield* splitter.split(chunk);
  splitter.end();
}

/** Looks only for the ends of a list's items. Whether they are valid is left to the parser. */
class JsonListSplitter {
  readonly #exporter: string;
  readonly #itemName: string;
  #depth = 0;
  #isInText = false;
  #isEscaped = false;
  #isOver = false;
  #itemCount = 0;
  #pieces: Uint8Array[] = [];

  constructor(exporter: string, itemName: string) {
    this.#exporter = exporter;
    this.#itemName = itemName;
  }

  *split(chunk: Uint8Array): Generator<unknown> {
    let start = 0;
    for (let index = 0; index < chunk.length; index += 1) {
      if (this.#isInText) index = this.#skipText(chunk, index);
      const byte = chunk[index];
      if (byte === undefined) break;
      if (this.#depth === 0) {
        if (IGNORED.has(byte)) continue;
        this.#startList(byte);
        start = index + 1;
      } else if (byte === QUOTE) {
        this.#isInText = true;
      } else if (OPENING.has(byte)) {
        this.#depth += 1;
      } else if (byte === COMMA || CLOSING.has(byte)) {
        if (this.#depth === 1) {
          yield* this.#takeItem(chunk.subarray(start, index), byte !== COMMA);
          start = index + 1;
        }
        if (byte !== COMMA) this.#depth -= 1;
      }
    }
    if (this.#depth > 0) this.#pieces.push(chunk.subarray(start));
  }

  end(): void {
    if (this.#isOver) return;
    const isEmpty = this.#depth === 0;
    const damage = isEmpty
      ? "The file is empty."
      : `The file breaks off in ${this.#itemName} ${this.#itemCount + 1}.`;
    throw UnusableExportError.damaged(this.#exporter, damage);
  }

  #startList(byte: number): void {
    if (this.#isOver) {
      throw UnusableExportError.damaged(
        this.#exporter,
        `The file is damaged after its last ${this.#itemName}.`,
      );
    }
    if (byte !== LIST_START) throw UnusableExportError.otherFile(this.#exporter, `${this.#itemName}s`);
    this.#depth = 1;
  }

  /** Gives the place after the text's end, or that of the chunk's end when the text goes on. */
  #skipText(chunk: Uint8Array, from: number): number {
    const start = this.#isEscaped ? from + 1 : from;
    this.#isEscaped = false;
    let end = start;
    while (true) {
      const quote = chunk.indexOf(QUOTE, end);
      end = quote === -1 ? chunk.length : quote;
      const isEscaped = endsInOddBackslashes(chunk, start, end);
      if (quote === -1) {
        this.#isEscaped = isEscaped;
        return end;
      }
      end += 1;
      if (isEscaped) continue;
      this.#isInText = false;
      return end;
    }
  }

  *#takeItem(lastPiece: Uint8Array, isLast: boolean): Generator<unknown> {
    const item = Buffer.concat([...this.#pieces, lastPiece]);
    this.#pieces = [];
    this.#isOver = isLast;
    if (isLast && this.#itemCount === 0 && item.every((byte) => IGNORED.has(byte))) return;
    this.#itemCount += 1;
    yield this.#parse(item);
  }

  #parse(item: Buffer): unknown {
    try {
      return JSON.parse(item.toString());
    } catch {
      // The parser's own words quote the conversation.
      const damage = `The file is damaged in ${this.#itemName} ${this.#itemCount}.`;
      throw UnusableExportError.damaged(this.#exporter, damage);
    }
  }
}

function endsInOddBackslashes(bytes: Uint8Array, start: number, end: number): boolean {
  let first = end;
  while (first > start && bytes[first - 1] === BACKSLASH) first -= 1;
  return (end - first) % 2 === 1;
}
