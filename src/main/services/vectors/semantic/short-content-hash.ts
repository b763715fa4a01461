import { createHash } from "node:crypto";

const HASH_CHARACTERS = 16;

/** Tells whether an embedded text has changed. */
export function shortContentHash(text: string): string {
  return createHash("sha256").update(text, "utf8").digest("hex").slice(0, HASH_CHARACTERS);
}
