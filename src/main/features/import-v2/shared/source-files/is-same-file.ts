import { hash } from "node:crypto";
import { existsSync, readFileSync, statSync } from "node:fs";
import { decodeText } from "../../../../../../shared/decode-text.ts";
import { toSystemPath } from "../../../../filesystem/worker/system-path.ts";
import type { EarlierSource } from "./earlier-source.ts";
import { neighboursIn, shareOf } from "./share-of-text.ts";

/** No two files that are longer have the same length by chance. */
const MAX_READ_BYTES = 64 * 1024 * 1024;
const IS_PLAIN_TEXT = /\.(?:md|markdown|txt)$/i;
const HALF = 0.5;

/** An entry of the vault. */
interface EarlierFile {
  readonly uid: string;
  /** Where its file lay in the folder of the source, if it was there. */
  readonly path: string;
}

/**
 * Whether a file is the one from which the vault has an entry. What still lies where it was has only copies elsewhere; of
 * what doesn't, another version may have come. Nothing when only the importer could tell.
 */
export function isSameFile(path: string, earlier: EarlierFile, source: EarlierSource): boolean | undefined {
  try {
    if (source.place !== "" && existsSync(earlier.path)) return haveSameContent(path, earlier.path);
    const { location, checksum } = source.findFile(earlier.uid) ?? {};
    if (location === toSystemPath(path)) return true;
    if (checksum && hash("sha256", readFileSync(path), "hex") === checksum) return true;
    if (!IS_PLAIN_TEXT.test(path)) return checksum ? false : undefined;
    const known = neighboursIn(source.readTexts(earlier.uid));
    return known.size > 0 ? shareOf(known, neighboursIn([readText(path)])) >= HALF : undefined;
  } catch {
    // The import itself tells of what can't be read.
    return undefined;
  }
}

const readText = (path: string): string => decodeText(readFileSync(path));

function haveSameContent(one: string, other: string): boolean {
  const { size } = statSync(one);
  if (size !== statSync(other).size) return false;
  return size > MAX_READ_BYTES || readFileSync(one).equals(readFileSync(other));
}
