import { hash } from "node:crypto";
import { closeSync, constants, createReadStream, openSync, readFileSync, readSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { streamingFileHash } from "../../../shared/streaming-file-hash.ts";

/** Up to here, one call is several times faster than a stream. */
export const READ_AT_ONCE_BYTES = 1024 * 1024;

/** What was a file a moment ago may be a link by now. Windows doesn't know the flag. */
const FLAGS = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0);

/** The SHA-256 of a file's content in hexadecimal digits. `onChunk` may throw to end it. */
export async function hashFile(path: string, sizeBytes: number, onChunk: () => void): Promise<string> {
  if (sizeBytes <= READ_AT_ONCE_BYTES) {
    return withOpenFile(path, (file) => hash("sha256", readFileSync(file), "hex"));
  }
  const { sha256 } = await streamingFileHash(path, {
    async *createReadStream() {
      const options = { fd: openSync(path, FLAGS), highWaterMark: READ_AT_ONCE_BYTES };
      for await (const chunk of createReadStream(path, options)) {
        onChunk();
        yield chunk;
      }
    },
  });
  return sha256;
}

export function readHead(path: string, limitBytes: number): Uint8Array {
  return withOpenFile(path, (file) => {
    const bytes = new Uint8Array(limitBytes);
    return bytes.slice(0, readSync(file, bytes, 0, limitBytes, 0));
  });
}

export const readWholeFile = (path: string): Promise<Uint8Array> => readFile(path, { flag: FLAGS });

function withOpenFile<Result>(path: string, read: (file: number) => Result): Result {
  const file = openSync(path, FLAGS);
  try {
    return read(file);
  } finally {
    try {
      closeSync(file);
    } catch {
      // It was only read.
    }
  }
}
