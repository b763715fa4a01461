import { createHash } from "node:crypto";
import { closeSync, constants, fstatSync, openSync, readSync } from "node:fs";
import type { FileContent } from "../ledger/candidate-ledger.ts";
import { toIdentity } from "../ledger/identify-file.ts";

const CHUNK = Buffer.allocUnsafe(1024 * 1024);
// A link could lead anywhere, and a pipe never end.
const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants;

/**
 * The SHA-256 of a file's bytes, in hexadecimal, and what the file was like when they had been read. Made for a thread of
 * its own: it reads without pause.
 */
export function hashFile(artifactPath: string): FileContent {
  const file = openSync(artifactPath, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  try {
    if (!fstatSync(file).isFile()) throw new Error(`Not a file: ${artifactPath}`);
    const hash = createHash("sha256");
    for (let length = readSync(file, CHUNK); length > 0; length = readSync(file, CHUNK)) {
      hash.update(CHUNK.subarray(0, length));
    }
    return { ...toIdentity(artifactPath, fstatSync(file)), contentSha256: hash.digest("hex") };
  } finally {
    closeSync(file);
  }
}
