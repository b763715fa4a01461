import { hash } from "node:crypto";
import type { MboxMessage } from "./mbox-message.ts";
import { MboxMessageTooLargeError } from "./mbox-message-too-large-error.ts";
import { opensMessage } from "./opens-message.ts";
import { readEnvelopeLine } from "./read-envelope-line.ts";
import { readFlags, readHeaders, readLabels } from "./read-headers.ts";
import {
  type SourceByteRange,
  type SourceRangeStatus,
  sourceRangeIneligibleReason,
} from "./source-byte-range.ts";

export interface MboxReaderOptions {
  /** Whether messages can be found again in the archive by their place. */
  readonly sourceRangeStatus?: SourceRangeStatus;
  readonly maxMessageBytes?: number;
  /** Not every program escapes the lines of a text that begin with "From ". With this, they begin no message. */
  readonly keepsUnescapedText?: boolean;
}

interface OpenMessage {
  readonly globalOrdinal: number;
  readonly byteOffset: number;
  readonly pieces: Buffer[];
  bytesSeen: number;
}

const SEPARATOR = Buffer.from("From ");
/** Some editors put it before all else. */
const BYTE_ORDER_MARK = Buffer.from("\uFEFF");
const LINE_FEED = 0x0a;
const CARRIAGE_RETURN = 0x0d;

/** Cuts the bytes of an archive into messages. Only the one that is being read is in memory. */
export class MboxReader {
  readonly #status: SourceRangeStatus;
  readonly #maxMessageBytes: number;
  readonly #keepsUnescapedText: boolean;
  /** The last bytes, when the next ones decide whether they begin a message. */
  #undecided: Buffer = Buffer.alloc(0);
  #startsLine = true;
  #readSize = 0;
  #nextOrdinal = 0;
  #message: OpenMessage | undefined;

  constructor({
    sourceRangeStatus = "eligible",
    maxMessageBytes = Number.POSITIVE_INFINITY,
    keepsUnescapedText = false,
  }: MboxReaderOptions = {}) {
    this.#status = sourceRangeStatus;
    this.#maxMessageBytes = maxMessageBytes;
    this.#keepsUnescapedText = keepsUnescapedText;
  }

  /** Gives the messages that end in the next bytes of the archive. */
  *read(chunk: Buffer): Generator<MboxMessage> {
    const bytes = this.#undecided.length > 0 ? Buffer.concat([this.#undecided, chunk]) : chunk;
    const isMarked =
      this.#readSize === 0 && chunk.subarray(0, BYTE_ORDER_MARK.length).equals(BYTE_ORDER_MARK);
    this.#readSize += chunk.length;
    yield* this.#cut(isMarked ? bytes.subarray(BYTE_ORDER_MARK.length) : bytes, false);
  }

  /** Gives the last message, which ends with the archive. */
  *end(): Generator<MboxMessage> {
    yield* this.#cut(this.#undecided, true);
    yield* this.#finish();
  }

  *#cut(bytes: Buffer, isEnd: boolean): Generator<MboxMessage> {
    const offset = this.#readSize - bytes.length;
    let start = 0;
    let decided = isEnd ? bytes.length : bytes.length - this.#countUndecided(bytes);
    for (const separator of this.#findSeparators(bytes)) {
      const isOne = this.#isSeparator(bytes.subarray(separator), isEnd);
      if (isOne === undefined) {
        decided = separator;
        break;
      }
      if (!isOne) continue;
      this.#collect(bytes.subarray(start, separator));
      yield* this.#finish();
      this.#open(offset + separator);
      start = separator;
    }
    this.#collect(bytes.subarray(start, decided));
    if (decided > 0) this.#startsLine = bytes[decided - 1] === LINE_FEED;
    this.#undecided = Buffer.from(bytes.subarray(decided));
  }

  *#findSeparators(bytes: Buffer): Generator<number> {
    let at = bytes.indexOf(SEPARATOR);
    while (at !== -1) {
      if (at === 0 ? this.#startsLine : bytes[at - 1] === LINE_FEED) yield at;
      at = bytes.indexOf(SEPARATOR, at + SEPARATOR.length);
    }
  }

  /** Nothing when the next bytes decide. Before the first message, there is no text to keep. */
  #isSeparator(bytes: Buffer, isEnd: boolean): boolean | undefined {
    return !(this.#keepsUnescapedText && this.#message) || opensMessage(bytes, isEnd);
  }

  #countUndecided(bytes: Buffer): number {
    for (let length = Math.min(SEPARATOR.length - 1, bytes.length); length > 0; length -= 1) {
      const at = bytes.length - length;
      const startsLine = at === 0 ? this.#startsLine : bytes[at - 1] === LINE_FEED;
      if (startsLine && bytes.subarray(at).equals(SEPARATOR.subarray(0, length))) return length;
    }
    return 0;
  }

  #open(byteOffset: number): void {
    this.#message = { globalOrdinal: this.#nextOrdinal, byteOffset, pieces: [], bytesSeen: 0 };
    this.#nextOrdinal += 1;
  }

  /** What comes before the first message belongs to none. */
  #collect(piece: Buffer): void {
    const message = this.#message;
    if (!message || piece.length === 0) return;
    message.bytesSeen += piece.length;
    if (message.bytesSeen > this.#maxMessageBytes) {
      const { globalOrdinal, bytesSeen } = message;
      throw new MboxMessageTooLargeError({
        globalOrdinal,
        bytesSeen,
        maxMessageBytes: this.#maxMessageBytes,
      });
    }
    message.pieces.push(piece);
  }

  *#finish(): Generator<MboxMessage> {
    if (!this.#message) return;
    const { pieces, globalOrdinal, byteOffset } = this.#message;
    this.#message = undefined;
    const raw = Buffer.concat(pieces);
    const firstLineEnd = raw.indexOf(LINE_FEED);
    const separatorEnd = firstLineEnd === -1 ? raw.length : firstLineEnd + 1;
    const content = readLines(raw.subarray(separatorEnd));
    const headers = readHeaders(content);
    yield {
      ...readEnvelopeLine(raw.toString("latin1", 0, separatorEnd)),
      content,
      headers,
      flags: readFlags(headers),
      labels: readLabels(headers),
      readSize: this.#readSize,
      sourceByteRange: this.#describeRange(raw, globalOrdinal, byteOffset),
    };
  }

  #describeRange(raw: Buffer, globalOrdinal: number, byteOffset: number): SourceByteRange {
    const status = this.#status;
    if (status !== "eligible") {
      return { status, globalOrdinal, reason: sourceRangeIneligibleReason(status) };
    }
    return { status, globalOrdinal, byteOffset, byteLength: raw.length, sha256: hash("sha256", raw) };
  }
}

/** The lines with line feeds between them, as they were before the archive escaped those that begin with "From ". */
function readLines(raw: Buffer): Buffer {
  let lines = withoutLineEnd(raw);
  if (lines.includes("\r\n")) lines = replaceIn(lines, /\r\n/g, "\n");
  if (lines.includes(">From ")) lines = replaceIn(lines, /(^|\n)>(?=>*From )/g, "$1");
  // The archive sets an empty line after each message.
  return lines.at(-1) === LINE_FEED ? lines.subarray(0, -1) : lines;
}

function withoutLineEnd(raw: Buffer): Buffer {
  const end = raw.at(-1) === LINE_FEED ? raw.length - 1 : raw.length;
  return raw.subarray(0, raw[end - 1] === CARRIAGE_RETURN ? end - 1 : end);
}

function replaceIn(bytes: Buffer, pattern: RegExp, replacement: string): Buffer {
  return Buffer.from(bytes.toString("latin1").replace(pattern, replacement), "latin1");
}
