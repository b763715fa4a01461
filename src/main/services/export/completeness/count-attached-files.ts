import { closeSync, openSync, readSync } from "node:fs";
import { START_OF_ATTACHMENT } from "../rendering/attach-files.ts";

const READ_AT_ONCE_BYTES = 1 << 20;

/** How many files a note holds. They can be large, so it is read in pieces. */
export function countAttachedFiles(path: string): number {
  const start = Buffer.from(START_OF_ATTACHMENT);
  const buffer = Buffer.allocUnsafe(READ_AT_ONCE_BYTES);
  const file = openSync(path, "r");
  try {
    let count = 0;
    // What a piece ends with may be the beginning of one.
    let kept = 0;
    for (
      let read = readSync(file, buffer);
      read > 0;
      read = readSync(file, buffer, kept, buffer.length - kept, null)
    ) {
      const length = kept + read;
      const piece = buffer.subarray(0, length);
      for (let at = piece.indexOf(start); at >= 0; at = piece.indexOf(start, at + start.length)) count += 1;
      kept = Math.min(length, start.length - 1);
      buffer.copyWithin(0, length - kept, length);
    }
    return count;
  } finally {
    closeSync(file);
  }
}
