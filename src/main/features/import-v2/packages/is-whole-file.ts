import { statSync } from "node:fs";
import { basename } from "node:path";
import { streamingFileHash } from "../shared/streaming-file-hash.ts";
import { contentOf } from "./resource-file-name.ts";

/**
 * Whether a stored file still has the bytes with which it came. What a failing drive has cut short, or somebody has written
 * in, counts as missing: a source that has it whole brings it again. For threads, since there can be many.
 */
export async function isWholeFile(path: string, notedBytes: number): Promise<boolean> {
  try {
    if (statSync(path).size === notedBytes) return true;
    // The size may have been noted wrongly.
    return (await streamingFileHash(path)).sha256 === contentOf(basename(path));
  } catch {
    return false;
  }
}
