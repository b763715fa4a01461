import { REPLACED, ROOM_OF_ADDRESSES } from "./left-out-formats.ts";

const QUOTE = /^(?:> ?)*/;
/** Signs by which a line begins something of its own. */
const OWN_BEGINNING = /^(?:(?:(?:[-+*]|\d{1,9}[.)]|#{1,6})(?: +|$))+|\| ?|-{3,}$)/;
const CELL_BORDER = /( *(?<!\\)\| *)/;
const RULE = /^-{3,}$/;

/** Stand around crossed-out words until it is known what is beside them. */
const BEGINS = "\u0001";
const ENDS = "\u0002";
// biome-ignore lint/suspicious/noControlCharactersInRegex: those above.
const CROSSED_OUT = /\u0001([^\u0002]*)\u0002/g;
// biome-ignore lint/suspicious/noControlCharactersInRegex: as well.
const GOES_ON = /\u0002\u0001/g;
const BLANK_OR_SIGN = /^[\s\p{P}\p{S}]$/u;
const ADDRESS_AT_END = /\bhttps?:\/\/[^\s<>]{1,2000}$/i;
const LOOSE_BACKSLASH = /(?<!\\)(?:\\\\)*\\$/;
const BRACKETS = /\\.|`[^`]*`|[[\]]/gs;

/** Writes markdown with formats. None reaches from an item or cell into the next. */
export class ParagraphWriter {
  /** Signs of the formats that the text is to have, and of those that are written. */
  readonly #wanted: string[] = [];
  readonly #open: string[] = [];
  #pieces: string[] = [];
  /** What the line begins with, as long as it has no words. */
  #beginning: string | undefined = "";
  /** The signs of the quotes that the last line lies in. */
  #quote = "";
  #isInTable = false;
  #isLineByItself = false;
  #hasItems = false;
  #itemNumber = "";
  #roomOfAddresses = ROOM_OF_ADDRESSES;

  /** Begins a format, or ends the last one. */
  follow(sign: string | undefined): void {
    if (sign === undefined) {
      this.#wanted.pop();
      while (this.#open.length > this.#wanted.length) this.#close();
    } else if (/^\d/.test(sign)) this.#itemNumber = sign;
    else this.#wanted.push(sign);
  }

  add(text: string): void {
    if (this.#wanted.at(-1) === REPLACED) return;
    const numbered = this.#itemNumber ? text.replace(/^1\./, this.#itemNumber) : text;
    for (const [index, line] of numbered.split("\n").entries()) {
      if (index > 0) this.#beginning = `${this.#beginning ?? ""}\n`;
      this.#addLine(line);
      this.#itemNumber = "";
    }
  }

  /** Gives the paragraph. The next one has the same formats, unless they end before it. */
  end(): string {
    this.#closeAll();
    const text = this.#pieces.join("") + (this.#beginning ?? "");
    this.#pieces = [];
    this.#beginning = "";
    this.#hasItems = false;
    return text
      .replace(GOES_ON, "")
      .replace(CROSSED_OUT, (found, words: string, index: number, whole: string) =>
        crossOut(words, whole[index - 1], whole[index + found.length]),
      );
  }

  #addLine(line: string): void {
    if (this.#beginning === undefined) {
      this.#addWords(line);
      return;
    }
    const [quote = ""] = QUOTE.exec(line) ?? [];
    this.#beginning += quote;
    const rest = line.slice(quote.length);
    if (rest === "") return;
    const [signs = ""] = OWN_BEGINNING.exec(rest) ?? [];
    this.#beginLine(this.#beginning, signs);
    this.#addWords(rest.slice(signs.length));
  }

  #beginLine(beginning: string, signs: string): void {
    const quote = beginning.slice(beginning.lastIndexOf("\n") + 1);
    if (signs || quote !== this.#quote || this.#isLineByItself) this.#closeAll();
    // A text goes on with a number, unless a blank line comes before it.
    const isBehindText = this.#pieces.length > 0 && !this.#hasItems;
    if (this.#itemNumber && isBehindText) this.#pieces.push(`\n${quote.trimEnd()}`);
    this.#pieces.push(beginning + signs);
    this.#beginning = undefined;
    this.#quote = quote;
    this.#hasItems ||= /^[-+*\d]/.test(signs);
    this.#isInTable = signs.startsWith("|");
    this.#isLineByItself = this.#isInTable || signs.includes("#");
  }

  #addWords(words: string): void {
    for (const [index, part] of (this.#isInTable ? words.split(CELL_BORDER) : [words]).entries()) {
      if (index % 2 === 1 || RULE.test(part)) this.#closeAll();
      else if (part.trim()) this.#openAll();
      const isLinked = this.#open.some(isLink);
      const escapeBracket = (sign: string) => (sign.length > 1 ? sign : `\\${sign}`);
      if (part) this.#pieces.push(isLinked ? part.replace(BRACKETS, escapeBracket) : part);
    }
  }

  #openAll(): void {
    for (const wanted of this.#wanted.slice(this.#open.length)) {
      const sign = this.#hasRoomFor(wanted) ? wanted : "";
      if (isLink(sign)) this.#beginLink();
      else this.#pieces.push(sign === "~~" ? BEGINS : sign);
      this.#open.push(sign);
    }
  }

  #beginLink(): void {
    const last = this.#pieces.pop() ?? "";
    const isLinkItself = last.startsWith("](");
    this.#pieces.push(isLinkItself ? last : endBeforeLink(last), "[");
  }

  #hasRoomFor(sign: string): boolean {
    if (isLink(sign)) this.#roomOfAddresses -= sign.length;
    return !isLink(sign) || this.#roomOfAddresses >= 0;
  }

  #closeAll(): void {
    while (this.#open.length > 0) this.#close();
  }

  #close(): void {
    const sign = this.#open.pop()!;
    // A backslash at the end would take it away.
    if (LOOSE_BACKSLASH.test(this.#pieces.at(-1) ?? "")) this.#pieces.push("\\");
    if (sign === "~~") this.#pieces.push(ENDS);
    else this.#pieces.push(isLink(sign) ? `](${sign.slice(1)})` : sign.replace("<", "</"));
  }
}

/** An exclamation mark would make a picture of the link, and an address would go on with it. */
const endBeforeLink = (text: string): string =>
  text.endsWith("!") ? `${text.slice(0, -1)}\\!` : text.replace(ADDRESS_AT_END, "<$&>");

const isLink = (sign: string): boolean => sign.startsWith("[");

/** Between letters, or beside other tildes, Markdown may not see the signs. */
function crossOut(words: string, before = " ", after = " "): string {
  const isSeen = [before, after].every((outer) => outer !== "~" && BLANK_OR_SIGN.test(outer));
  return isSeen && !words.includes("~") ? `~~${words}~~` : `<s>${words}</s>`;
}
