import { createHash } from "node:crypto";

const SHOWN_HASH_DIGITS = 12;

export function hashLineContent(text: string): string {
  return createHash("sha256").update(text).digest("hex");
}

/** Names a line of a note by what it says, and by an index. */
export function generateContentBlockSourceUid(prefix: string, hash: string, index: number): string {
  return `${prefix}-${hash.slice(0, SHOWN_HASH_DIGITS)}-${index}`;
}
