import { closeSync, openSync, readSync, writeSync } from "node:fs";

const HASH = /(?<= hash=")[0-9a-f]{32}(?=")/g;
const PIECE_BYTES = 1 << 20;
/** So that no hash lies across two pieces. */
const OVERLAP_BYTES = 64;

/**
 * Notes know their files by MD5 sums, which nobody has before the files are read. Until then, something of the same
 * length stands in the text. `sums` has what belongs there instead.
 */
export function nameAttachedFiles(path: string, textBytes: number, sums: ReadonlyMap<string, string>): void {
  const note = openSync(path, "r+");
  try {
    const buffer = Buffer.allocUnsafe(PIECE_BYTES);
    for (let start = 0; start + OVERLAP_BYTES < textBytes; start += PIECE_BYTES - OVERLAP_BYTES) {
      const length = readSync(note, buffer, 0, Math.min(PIECE_BYTES, textBytes - start), start);
      for (const { 0: hash, index } of buffer.toString("latin1", 0, length).matchAll(HASH)) {
        const sum = sums.get(hash);
        if (sum !== undefined) writeSync(note, sum, start + index);
      }
    }
  } finally {
    closeSync(note);
  }
}
