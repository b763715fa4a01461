import { ROAM_EDN_WANTED_ATTRIBUTES } from "./roam-edn-entity.ts";

export type EdnValue = string | number | boolean | null;
export type DatomReport = (entityId: number, attribute: string, value: EdnValue) => void;

const DATOMS = ":datoms";
const SPACES = "\t\n\v\f\r ,";

const codeOf = (sign: string): number => sign.charCodeAt(0);
const [QUOTE, BACKSLASH, HASH, OPEN_BRACE, ZERO] = Array.from('"\\#{0', codeOf);
const CLOSERS = new Map(["[]", "{}", "()"].map((pair) => [codeOf(pair), pair.charCodeAt(1)]));
const OPENERS = new Map([...CLOSERS].map(([opener, closer]) => [closer, opener]));

const IS_SPACE = flagBytes(SPACES);
const ENDS_TOKEN = flagBytes(`${SPACES}[]{}()`);
/** Bytes beyond ASCII may belong to a space. */
const IS_PLAIN = ENDS_TOKEN.map((endsToken, byte) => Number(byte < 0x80 && !endsToken));
const BEGINS_NUMBER = flagBytes("-+0123456789");
const BEGINS_LITERAL = flagBytes(":_ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz");

/** Tells the wanted attributes apart: by the length of the name, its second and its last byte. */
const digestName = (bytes: Uint8Array, start: number, end: number): number =>
  ((end - start) << 16) | (bytes[start + 1]! << 8) | bytes[end - 1]!;
const WANTED = new Map(
  Array.from(ROAM_EDN_WANTED_ATTRIBUTES, (name) => {
    const bytes = Buffer.from(name);
    return [digestName(bytes, 0, bytes.length), { name, bytes }];
  }),
);

const ESCAPES: Readonly<Record<string, string>> = { n: "\n", r: "\r", t: "\t", b: "\b", f: "\f" };

/**
 * Reads the datoms of a graph's backup one after the other: entity, attribute, value and transaction. It decodes only the
 * values that an import needs. The rest, which may be most of a backup, is passed over.
 */
export class RoamEdnDatomReader {
  /** The next byte to be read. */
  index = 0;
  #source: Buffer;
  /** Where pieces of a backup are put together. */
  #memory = Buffer.alloc(0);
  /** Of the bytes before those in `#source`. */
  #forgottenCount = 0;

  constructor(source: Uint8Array = new Uint8Array()) {
    this.#source = Buffer.from(source.buffer, source.byteOffset, source.byteLength);
  }

  get unreadCount(): number {
    return this.#source.length - this.index;
  }

  /** Goes on with a copy of these bytes, behind those that are not read yet. */
  extend(piece: Uint8Array): void {
    const unread = this.#source.subarray(this.index);
    const length = unread.length + piece.length;
    const isTooLong = length > this.#memory.length;
    // Fresh memory for each piece would take longer than reading it.
    if (isTooLong) this.#memory = Buffer.allocUnsafeSlow(length * 2);
    if (isTooLong || this.index > 0) unread.copy(this.#memory);
    this.#memory.set(piece, unread.length);
    this.#source = this.#memory.subarray(0, length);
    this.#forgottenCount += this.index;
    this.index = 0;
  }

  /** Takes the step back, and answers nothing, when it needs bytes that are still to come. */
  tryStep<Result>(step: () => Result): Result | undefined {
    const start = this.index;
    try {
      return step();
    } catch (error) {
      if (this.index < this.#source.length) throw error;
      this.index = start;
      return undefined;
    }
  }

  seekDatoms(): void {
    const keyword = this.#source.indexOf(DATOMS, this.index);
    const vector = keyword < 0 ? -1 : this.#source.indexOf("[", keyword);
    this.index = vector < 0 ? this.#source.length : vector + 1;
    if (keyword < 0) throw new Error("Roam EDN export does not contain :datoms");
    if (vector < 0) throw new Error("Roam EDN :datoms value is not a vector");
  }

  /** Returns false at the end of the datoms. */
  readDatom(report: DatomReport): boolean {
    this.skipWhitespace();
    if (this.peek() === "]") return false;
    this.expect("[");
    const entityId = this.#readEntityId();
    this.skipWhitespace();
    const attribute = this.#readWantedAttribute();
    this.skipWhitespace();
    const value = attribute ? this.readValue() : this.skipValue();
    this.skipWhitespace();
    this.skipValue();
    this.skipWhitespace();
    this.expect("]");
    if (attribute && value !== undefined) report(entityId, attribute, value);
    return true;
  }

  #readEntityId(): number {
    const offset = this.#forgottenCount + this.index;
    const id = this.readNumber();
    if (Number.isNaN(id)) throw new Error(`Expected a number at offset ${offset}`);
    return id;
  }

  /** Makes no text of the name: a backup holds little else than names of attributes. */
  #readWantedAttribute(): string | undefined {
    const start = this.index;
    this.#skipToken();
    const attribute = WANTED.get(digestName(this.#source, start, this.index));
    if (!attribute) return undefined;
    const { name, bytes } = attribute;
    for (let place = 0; place < bytes.length; place += 1) {
      if (bytes[place] !== this.#source[start + place]) return undefined;
    }
    return name;
  }

  /** Empty at the end. */
  peek(): string {
    const byte = this.#source[this.index];
    return byte === undefined ? "" : String.fromCharCode(byte);
  }

  expect(character: string): void {
    if (this.#source[this.index] !== character.charCodeAt(0)) {
      throw new Error(`Expected ${character} at offset ${this.#forgottenCount + this.index}`);
    }
    this.index += 1;
  }

  skipWhitespace(): void {
    const source = this.#source;
    while (this.index < source.length) {
      const byte = source[this.index]!;
      const width = byte < 0x80 ? IS_SPACE[byte]! : this.#wideSpaceWidth();
      if (width === 0) return;
      this.index += width;
    }
  }

  /** "Not a number" for any other token. */
  readNumber(): number {
    const source = this.#source;
    const start = this.index;
    let number = 0;
    let index = start;
    for (; index < source.length; index += 1) {
      const digit = source[index]! - ZERO!;
      if (digit < 0 || digit > 9) break;
      number = number * 10 + digit;
    }
    this.index = index;
    if (index > start && this.#isTokenAtEnd()) return number;
    this.#skipToken();
    // Those beyond the usual size end with a letter.
    const token = this.#textFrom(start).replace(/[NM]$/, "");
    return token ? Number(token) : Number.NaN;
  }

  readToken(): string {
    const start = this.index;
    this.#skipToken();
    return this.#textFrom(start);
  }

  /** Nothing for a form that no import needs, which is passed over. */
  readValue(): EdnValue | undefined {
    const byte = this.#source[this.index]!;
    if (byte === QUOTE) return this.readString();
    if (BEGINS_LITERAL[byte]) return this.readLiteral();
    if (!BEGINS_NUMBER[byte]) return this.skipValue();
    const number = this.readNumber();
    return Number.isNaN(number) ? undefined : number;
  }

  readString(): string {
    const start = this.index + 1;
    const hasEscapes = this.#skipString();
    const text = this.#source.toString("utf8", start, this.index - 1);
    return hasEscapes
      ? text.replace(/\\(u[\da-fA-F]{4}|.)/gs, (_, sign: string) => unescapeSign(sign))
      : text;
  }

  readLiteral(): EdnValue {
    const token = this.readToken();
    if (token === "nil") return null;
    return token === "true" || (token === "false" ? false : token);
  }

  /** Passes over one form, however deep it goes. */
  skipValue(): undefined {
    const first = this.#source[this.index]!;
    // Nearly all are plain words and numbers.
    if (BEGINS_NUMBER[first] || BEGINS_LITERAL[first]) {
      this.#skipToken();
      return;
    }
    const closers: number[] = [];
    let isTagged = false;
    do {
      this.skipWhitespace();
      const byte = this.#source[this.index];
      if (byte === undefined && closers.length > 0) {
        const opener = String.fromCharCode(OPENERS.get(closers.at(-1)!)!);
        throw new Error(`Unterminated EDN delimiter ${opener}`);
      }
      if (byte === undefined || (OPENERS.has(byte) && closers.length === 0)) return;
      isTagged = byte === HASH;
      if (isTagged) this.#skipTag();
      else if (OPENERS.has(byte)) this.expect(String.fromCharCode(closers.pop()!));
      else if (CLOSERS.has(byte)) this.#skipDelimiter(closers, byte);
      else if (byte === QUOTE) this.#skipString();
      else this.#skipToken();
    } while (isTagged || closers.length > 0);
  }

  /** A set's sign stands right before its brace. */
  #skipTag(): void {
    this.index += 1;
    if (this.#source[this.index] !== OPEN_BRACE) this.#skipToken();
  }

  #skipDelimiter(closers: number[], opener: number): void {
    closers.push(CLOSERS.get(opener)!);
    this.index += 1;
  }

  #skipToken(): void {
    const source = this.#source;
    while (!this.#isTokenAtEnd()) {
      let next = this.index + 1;
      while (next < source.length && IS_PLAIN[source[next]!]) next += 1;
      this.index = next;
    }
  }

  #isTokenAtEnd(): boolean {
    const byte = this.#source[this.index];
    if (byte === undefined) return true;
    return byte < 0x80 ? ENDS_TOKEN[byte] === 1 : this.#wideSpaceWidth() > 0;
  }

  /** Returns whether it holds escapes. */
  #skipString(): boolean {
    const source = this.#source;
    let hasEscapes = false;
    let index = this.index + 1;
    for (; index < source.length && source[index] !== QUOTE; index += 1) {
      if (source[index] !== BACKSLASH) continue;
      hasEscapes = true;
      index += 1;
    }
    this.index = index + 1;
    if (index >= source.length) throw new Error("Unterminated EDN string");
    return hasEscapes;
  }

  /** Of a space beyond ASCII; 0 when there is none. */
  #wideSpaceWidth(): number {
    const [sign = ""] = this.#source.toString("utf8", this.index, this.index + 3);
    return /\s/.test(sign) ? Buffer.byteLength(sign) : 0;
  }

  #textFrom(start: number): string {
    return this.#source.toString("utf8", start, this.index);
  }
}

function unescapeSign(sign: string): string {
  if (sign.length > 1) return String.fromCharCode(Number.parseInt(sign.slice(1), 16));
  if (sign === "u") throw new Error("Invalid EDN character escape");
  return ESCAPES[sign] ?? sign;
}

function flagBytes(signs: string): Uint8Array {
  const flags = new Uint8Array(256);
  for (const sign of signs) flags[codeOf(sign)] = 1;
  return flags;
}
