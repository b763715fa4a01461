import { createHash } from "node:crypto";

const HASH_CHARACTERS = 16;
const HASH = new RegExp(`^[0-9a-f]{${HASH_CHARACTERS}}$`);

/** Tells whether an embedded text has changed, without keeping it. None counts as an empty one. */
export function shortContentHash(text: string | null): string {
  return createHash("sha256")
    .update(text ?? "", "utf8")
    .digest("hex")
    .slice(0, HASH_CHARACTERS);
}

/** Of what is stored with a vector: earlier versions have stored the text itself. */
export function hashOfStored(stored: string | null): string {
  return stored !== null && HASH.test(stored) ? stored : shortContentHash(stored);
}
