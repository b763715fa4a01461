import { createHash } from "node:crypto";
import { closeSync, constants, fstatSync, openSync, readSync } from "node:fs";

const CHUNK = Buffer.allocUnsafe(1024 * 1024);
// A link could lead anywhere, and a pipe never end.
const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants;

/** The SHA-256 of a file's bytes, in hexadecimal. Made for a thread of its own: it reads without pause. */
export function hashFile(path: string): string {
  const file = openSync(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  try {
    if (!fstatSync(file).isFile()) throw new Error(`Not a file: ${path}`);
    const hash = createHash("sha256");
    for (let length = readSync(file, CHUNK); length > 0; length = readSync(file, CHUNK)) {
      hash.update(CHUNK.subarray(0, length));
    }
    return hash.digest("hex");
  } finally {
    closeSync(file);
  }
}
