import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";

/** Whoever can read a file piece by piece, under whatever kind of path. */
export interface FileReader {
  createReadStream(
    path: string,
  ): AsyncIterable<string | Uint8Array> | Promise<AsyncIterable<string | Uint8Array>>;
}

export interface FileHash {
  readonly sha256: string;
  /** The file's first bytes, by which its type can be told. */
  readonly headBuffer: Buffer;
  readonly sizeBytes: number;
}

const HEAD_LIMIT_BYTES = 8192;

/** Learns what identifies a file's content by reading it once. */
export async function streamingFileHash(
  path: string,
  files: FileReader = { createReadStream },
): Promise<FileHash> {
  const hash = createHash("sha256");
  const head: Uint8Array[] = [];
  let sizeBytes = 0;
  for await (const chunk of await files.createReadStream(path)) {
    const bytes = typeof chunk === "string" ? Buffer.from(chunk) : chunk;
    if (sizeBytes < HEAD_LIMIT_BYTES) head.push(bytes.slice(0, HEAD_LIMIT_BYTES - sizeBytes));
    sizeBytes += bytes.length;
    hash.update(bytes);
  }
  return { sha256: hash.digest("hex"), headBuffer: Buffer.concat(head), sizeBytes };
}
