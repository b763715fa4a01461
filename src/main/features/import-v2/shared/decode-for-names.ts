import { decodeText, encodingOf } from "../../../../../shared/decode-text.ts";

/**
 * A file as earlier versions read it, to whom some old letters looked like new ones. By that, contacts and
 * appointments without an identifier got the names under which vaults know them.
 */
export function decodeForNames(bytes: Uint8Array): string {
  if (encodingOf(bytes).startsWith("utf")) return decodeText(bytes);
  const text = new TextDecoder().decode(bytes);
  return /[^\0-\x7F\uFFFD]/.test(text) ? text : new TextDecoder("windows-1252").decode(bytes);
}
