import { mapConcurrently } from "../../libs/map-concurrently.ts";
import type { FileStat } from "../adapters/storage-adapter.ts";
import { childPath } from "../paths/child-path.ts";
import type { FileSystemServices } from "./context-file-access.ts";

export const ENTRIES_AT_ONCE = 64;
const FOLDERS_AT_ONCE = 8;

interface Folder<Kept> {
  readonly path: string;
  /** Where the folders above really lie. */
  readonly above: readonly string[];
  readonly entries: { readonly kept: Kept; readonly folder: Folder<Kept> | undefined }[];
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

  const read = async (folder: Folder<Kept>) => {
    const { location, names, statAll } = await fai.openFolder(provider, folder.path);
    // A link that leads back up would be followed for ever.
    if (folder.above.includes(location)) return;
    const above = [...folder.above, location];
    for (let start = 0; start < names.length; start += ENTRIES_AT_ONCE) {
      const asked = names.slice(start, start + ENTRIES_AT_ONCE);
      for (const [index, stat] of (await statAll(asked)).entries()) {
        const entryPath = childPath(folder.path, asked[index]!);
        const kept = keep(entryPath, stat);
        if (kept === undefined) continue;
        const opened = stat.isDirectory ? { path: entryPath, above, entries: [] } : undefined;
        folder.entries.push({ kept, folder: opened });
      }
    }
  };

  const top: Folder<Kept> = { path, above: [], entries: [] };
  let folders = [top];
  for (let depth = 1; depth <= maxDepth && folders.length > 0; depth += 1) {
    await mapConcurrently(folders, FOLDERS_AT_ONCE, read);
    folders = folders.flatMap(({ entries }) => entries.flatMap(({ folder }) => folder ?? []));
  }
  return [...keptBelow(top)];
}

function* keptBelow<Kept>({ entries }: Folder<Kept>): Generator<Kept> {
  for (const { kept, folder } of entries) {
    yield kept;
    if (folder) yield* keptBelow(folder);
  }
}
