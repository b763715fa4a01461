import { realpath } from "node:fs/promises";
import { mapConcurrently } from "../../libs/map-concurrently.ts";
import type { FileStat } from "../adapters/storage-adapter.ts";
import { childPath } from "../paths/child-path.ts";
import type { FileSystemServices } from "./context-file-access.ts";

export const ENTRIES_AT_ONCE = 64;

interface Entry<Kept> {
  readonly path: string;
  /** Where the folders above really lie. */
  readonly above: readonly string[];
  kept?: Kept;
  entries: readonly Entry<Kept>[];
}

/**
 * Goes through everything below a folder and returns what `keep` makes of it, each folder followed at once by its own
 * entries. A folder for which `keep` returns nothing is not entered. The folder's own entries have depth 1.
 */
export async function walkFolder<Kept>(
  { vfs, fai }: Pick<FileSystemServices, "vfs" | "fai">,
  path: string,
  keep: (path: string, stat: FileStat) => Kept | undefined,
  maxDepth = Number.POSITIVE_INFINITY,
): Promise<Kept[]> {
  const provider = vfs.resolveProvider(path);
  const top: Entry<Kept> = { path, above: [], entries: [] };

  const open = async (folder: Entry<Kept>) => {
    const names = await fai.list(provider, folder.path);
    const location = await realpath(await vfs.getAdapter(folder.path).getPhysicalPath(folder.path));
    // A link that leads back up would be followed for ever.
    if (folder.above.includes(location)) return;
    const above = [...folder.above, location];
    folder.entries = names.map((name) => ({ path: childPath(folder.path, name), above, entries: [] }));
  };
  const isToBeOpened = async (entry: Entry<Kept>) => {
    const stat = await fai.stat(provider, entry.path);
    entry.kept = keep(entry.path, stat);
    return entry.kept !== undefined && stat.isDirectory;
  };

  // Level by level, so that the entries of many small folders are looked at together too.
  let folders = [top];
  for (let depth = 1; depth <= maxDepth && folders.length > 0; depth += 1) {
    await mapConcurrently(folders, ENTRIES_AT_ONCE, open);
    const entries = folders.flatMap((folder) => folder.entries);
    const answers = await mapConcurrently(entries, ENTRIES_AT_ONCE, isToBeOpened);
    folders = entries.filter((_, index) => answers[index]);
  }
  return [...keptBelow(top)];
}

function* keptBelow<Kept>(folder: Entry<Kept>): Generator<Kept> {
  for (const entry of folder.entries) {
    if (entry.kept === undefined) continue;
    yield entry.kept;
    yield* keptBelow(entry);
  }
}
