import { readFile, stat } from "node:fs/promises";
import { ResourceTooLargeError } from "./resource-too-large-error.ts";

/** Files are handed out in one piece, and the main part has to hold it. */
export const MAX_RESOLVE_BYTES = 100 * 1024 ** 2;

export type FileReader = (path: string) => Promise<Uint8Array>;

/** Reads any file, whoever asks: what may be read has been decided before. */
export async function readWholeFile(path: string, maxBytes = MAX_RESOLVE_BYTES): Promise<Uint8Array> {
  const file = await stat(path);
  // Reading from a pipe or a device might never end.
  if (!file.isFile()) throw new Error(`${path} is not a file.`);
  if (file.size > maxBytes) throw new ResourceTooLargeError(file.size, maxBytes);
  return readFile(path);
}
