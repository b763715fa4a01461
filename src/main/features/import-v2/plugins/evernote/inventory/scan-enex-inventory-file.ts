/*
 * Estimates the content of one export by running patterns over its first bytes as text. The size
 * on disk and the limit decide how much is read, and whether the counts cover the whole file.
 */
import { open } from "node:fs/promises";
import type { CancellationToken } from "../../../framework/cancellation-token.ts";
import type { PluginContext } from "../../../framework/plugin-context.ts";

export interface InventoryScanContext {
  readonly cancellationToken: Pick<CancellationToken, "throwIfCancelled">;
  readonly fsApi: PluginContext["fsApi"];
  /** For each file. */
  readonly limits: { readonly maxBytesRead: number };
}

export interface EnexInventoryCounts {
  readonly notes: number;
  /** Of different texts. */
  readonly tags: number;
  readonly resources: number;
  readonly bytesRead: number;
  readonly totalBytes: number;
  readonly truncated: boolean;
}

/** Counts what the beginning of an export holds, without parsing it. */
export async function scanEnexInventoryFile(
  path: string,
  { fsApi, limits }: InventoryScanContext,
): Promise<EnexInventoryCounts> {
  const { size } = await fsApi.stat(path);
  // A size that is not finite becomes 0, since a buffer cannot be allocated for it.
  const totalBytes = Number.isFinite(size) ? size : 0;
  // A negative limit reads nothing. With 500 bytes on disk and a limit of 200, 200 are read and
  // the result is marked as truncated.
  const readLength = Math.min(totalBytes, Math.max(limits.maxBytesRead, 0));
  const text = await readBeginning(fsApi.toPhysicalPath(path), readLength);
  const tags = new Set<string>();
  for (const [, tag = ""] of text.matchAll(/<tag>(.*?)<\/tag>/gis)) if (tag.trim()) tags.add(tag.trim());
  // The character after the name keeps elements such as note-attributes from counting as notes.
  return {
    notes: countSourceInventoryMatches(text, /<note[\s>]/gi),
    tags: tags.size,
    resources: countSourceInventoryMatches(text, /<resource[\s>]/gi),
    bytesRead: Buffer.byteLength(text),
    totalBytes,
    truncated: readLength < totalBytes,
  };
}

/**
 * The pattern needs the g flag, or matchAll throws.
 */
export function countSourceInventoryMatches(text: string, pattern: RegExp): number {
  let count = 0;
  for (const _ of text.matchAll(pattern)) count += 1;
  return count;
}

async function readBeginning(path: string, length: number): Promise<string> {
  // Closes the file on leaving, also when reading fails.
  await using file = await open(path);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, 0);
  return buffer.toString("utf8", 0, bytesRead);
}
