import { isUtf8 } from "node:buffer";
import iconv from "iconv-lite";

const DECLARED_CHARSETS = /charset\s*=\s*["']?([\w.:-]+)/gi;
/** Which the parser doesn't know. */
const RARE_CHARSET = /^(?:(?:unicode-1-1-)?utf-?7|(?:cp|ibm)-?(?:437|737|775|85\d|86[0-59]))$/;
const DECLARED_UTF8 = /^((?:content-type[ \t]*:|[ \t]).*charset[ \t]*=[ \t]*"?)utf-?8\b/gim;
/** Not one letter beyond ASCII could be read. */
const UNREADABLE = /^\p{ASCII}*\uFFFD[\p{ASCII}\uFFFD]*$/u;
const WINDOWS_1252 = new TextDecoder("windows-1252").decode(
  Uint8Array.from({ length: 256 }, (_, byte) => byte),
);
const BYTES = new Map(Array.from(WINDOWS_1252, (character, byte) => [character, byte]));

/** The charsets that are named anywhere in a message. */
export function findCharsets(content: Buffer): ReadonlySet<string> {
  const names = content.toString("latin1").matchAll(DECLARED_CHARSETS);
  return new Set(Array.from(names, ([, name]) => name!.toLowerCase()));
}

/** The message without the charset UTF-8, in case that its text is in none: then the parser finds out by itself. */
export function denyUtf8(message: Buffer, ...texts: readonly (string | undefined)[]): Buffer | undefined {
  if (!texts.some((text) => text?.includes("\uFFFD") && UNREADABLE.test(text))) return undefined;
  const declared = message.toString("latin1");
  const denied = declared.replace(DECLARED_UTF8, "$1unknown-8bit");
  return denied === declared ? undefined : Buffer.from(denied, "latin1");
}

/**
 * The parser takes what it doesn't know for Windows-1252, and ASCII as well. So the bytes can be had back, and be read as
 * what they are: a rare charset, or the UTF-8 that many programs call ASCII.
 */
export function repairCharset(text: string | undefined, charsets: ReadonlySet<string>): string | undefined {
  if (!text) return text;
  const [charset = "", ...others] = charsets;
  const isRare = others.length === 0 && RARE_CHARSET.test(charset);
  const isCalledAscii = charsets.has("us-ascii") && /[\x80-\xff]/.test(text);
  if (!isRare && !isCalledAscii) return text;
  const bytes = bytesOf(text);
  if (bytes && isRare) return iconv.decode(bytes, charset);
  return bytes && isUtf8(bytes) ? bytes.toString() : text;
}

function bytesOf(text: string): Buffer | undefined {
  const bytes = Array.from(text, (character) => BYTES.get(character));
  return bytes.includes(undefined) ? undefined : Buffer.from(bytes as number[]);
}
