import { createWriteStream } from "node:fs";
import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { finished } from "node:stream/promises";
import { decodeWords } from "postal-mime";
import { getExtension } from "../../../../../../filesystem/paths/mime-types.ts";
import {
  dirnameVirtualPath,
  joinVirtualPath,
} from "../../../../../../filesystem/paths/virtual-path-parts.ts";
import type { WorkerFsApi } from "../../../../../../filesystem/worker/worker-fs-api.ts";

const MAX_NAME_BYTES = 255;
const MAX_EXTENSION_BYTES = 32;

/** A name that every file system takes. */
export function createSafeFilename(name: string): string {
  const safe = decodeWords(name).replace(/[/\\?%*:|"<>\p{Cc}]/gu, "_");
  if (Buffer.byteLength(safe) <= MAX_NAME_BYTES) return safe;
  const extension = getExtension(safe);
  const kept = Buffer.byteLength(extension) <= MAX_EXTENSION_BYTES ? extension : "";
  const stem = Buffer.from(safe).subarray(0, MAX_NAME_BYTES - Buffer.byteLength(kept));
  // The cut may go through a character.
  return stem.toString().replace(/\uFFFD+$/, "") + kept;
}

export function createAttachmentFilePath(folder: string, contentHash: string, filename: string): string {
  return joinVirtualPath(folder, createSafeFilename(`${contentHash}-${filename}`));
}

export async function ensureDirectoryExists(folder: string, fsApi: WorkerFsApi): Promise<void> {
  try {
    if (!(await fsApi.exists(folder))) await fsApi.mkdir(folder);
  } catch (error) {
    console.error(`Error ensuring directory exists: ${folder}`, error);
    throw error;
  }
}

export async function streamToFile(content: Buffer, path: string, fsApi?: WorkerFsApi): Promise<void> {
  try {
    if (fsApi) await ensureDirectoryExists(dirnameVirtualPath(path), fsApi);
    else await mkdir(dirname(path), { recursive: true });
    const stream = fsApi ? fsApi.createWriteStream(path) : createWriteStream(path);
    stream.end(content);
    await finished(stream);
  } catch (error) {
    console.error(`Error streaming to file ${path}:`, error);
    throw error;
  }
}
