import { oldEncodingOf } from "./old-encoding-of.ts";

/** Reads a text that doesn't say how it is encoded: mostly as UTF-8, else as an old program of Windows wrote it. */
export function decodeText(bytes: Uint8Array): string {
  return tryToDecode(bytes, "utf-8") ?? new TextDecoder(encodingOf(bytes)).decode(bytes);
}

/** Some editors write UTF-16, and say so in the first bytes. */
export function encodingOf(bytes: Uint8Array): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return "utf-16le";
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return "utf-16be";
  if (isUtf8(bytes)) return "utf-8";
  const old = oldEncodingOf(new Intl.DateTimeFormat().resolvedOptions().locale);
  // The beginning of a long text may end within a letter.
  return tryToDecode(bytes, old, { stream: true }) === undefined ? "windows-1252" : old;
}

/** A few damaged letters don't make it another encoding, and two old letters beside each other can look like a new one. */
function isUtf8(bytes: Uint8Array): boolean {
  if (tryToDecode(bytes, "utf-8") !== undefined) return true;
  const letters = new TextDecoder().decode(bytes).replace(/\p{ASCII}+/gu, "");
  const readable = letters.replaceAll("\uFFFD", "");
  return readable.length > letters.length / 2;
}

function tryToDecode(bytes: Uint8Array, encoding: string, options?: TextDecodeOptions): string | undefined {
  try {
    return new TextDecoder(encoding, { fatal: true }).decode(bytes, options);
  } catch {
    return undefined;
  }
}
