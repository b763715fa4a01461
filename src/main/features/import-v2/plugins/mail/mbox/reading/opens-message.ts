import { readEnvelopeLine } from "./read-envelope-line.ts";

const MAX_LOOKAHEAD_BYTES = 2000;
const TIME_OF_DAY = /\d:\d\d/;
/** The beginning of a link looks much like one. */
const HEADER_FIELD = /^[!-9;-~]+[ \t]*:(?!\/\/)/;

/**
 * Whether a line that begins with "From " begins a message, and is no text of the one before it: it tells a time, or a
 * header follows. Nothing when more bytes are needed to tell.
 */
export function opensMessage(bytes: Buffer, isEnd: boolean): boolean | undefined {
  const text = bytes.toString("latin1", 0, MAX_LOOKAHEAD_BYTES);
  const [line = "", next = "", ...rest] = text.split("\n", 3);
  if (!isEnd && rest.length === 0 && text.length < MAX_LOOKAHEAD_BYTES) return undefined;
  return HEADER_FIELD.test(next) || (TIME_OF_DAY.test(line) && readEnvelopeLine(line).time !== undefined);
}
