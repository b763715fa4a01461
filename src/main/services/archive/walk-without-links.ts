import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";

export interface FolderContent {
  readonly files: readonly string[];
  readonly skippedLinks: readonly string[];
  readonly unreadableFolders: readonly string[];
}

/** Finds all regular files below a folder. No link is followed. */
export async function walkWithoutLinks(folder: string, signal?: AbortSignal): Promise<FolderContent> {
  const files: string[] = [];
  const skippedLinks: string[] = [];
  const unreadableFolders: string[] = [];
  const waiting = [folder];
  for (let current = waiting.pop(); current !== undefined; current = waiting.pop()) {
    signal?.throwIfAborted();
    // It may have been exchanged since it was found.
    const stats = await lstat(current).catch(() => undefined);
    if (stats?.isSymbolicLink()) skippedLinks.push(current);
    if (!stats || stats.isSymbolicLink()) continue;

    const entries = await readdir(current, { withFileTypes: true }).catch(() => undefined);
    if (!entries) unreadableFolders.push(current);
    for (const entry of entries ?? []) {
      const path = join(current, entry.name);
      if (entry.isSymbolicLink()) skippedLinks.push(path);
      else if (entry.isDirectory()) waiting.push(path);
      else if (entry.isFile()) files.push(path);
    }
  }
  return { files, skippedLinks, unreadableFolders };
}
