import { hash } from "node:crypto";
import { readFileSync, statSync } from "node:fs";
import { decodeText } from "../../../../../../shared/decode-text.ts";
import type { EarlierSource } from "./earlier-source.ts";
import { neighboursIn, shareOf } from "./share-of-text.ts";

/** No two files that are longer have the same length by chance. */
const MAX_READ_BYTES = 64 * 1024 * 1024;
const IS_PLAIN_TEXT = /\.(?:md|markdown|txt)$/i;
const HALF = 0.5;

/**
 * Whether a file is the one from which the vault has an entry. Where no checksum tells it, only plain text does, which may
 * have been edited since.
 */
export function isSameFile(path: string, uid: string, source: EarlierSource): boolean {
  const { size, checksum } = source.findFile(uid) ?? {};
  try {
    const { size: sizeNow } = statSync(path);
    if (checksum) {
      if (size !== sizeNow) return false;
      return sizeNow > MAX_READ_BYTES || hash("sha256", readFileSync(path), "hex") === checksum;
    }
    if (sizeNow > MAX_READ_BYTES || !IS_PLAIN_TEXT.test(path)) return false;
    const known = neighboursIn(source.readTexts(uid));
    return known.size > 0 && shareOf(known, neighboursIn([decodeText(readFileSync(path))])) >= HALF;
  } catch {
    // The import itself tells of what can't be read.
    return false;
  }
}
