/*
 * Turns a flat list of file system items into the entries of a tree, each with an id, its depth
 * and the ids of the folders above it. Paths are first cut down to the part below the tree's root,
 * and everything else is derived from that part. Long lists are worked through in portions, so
 * that other work gets its turn in between.
 */
import { setImmediate } from "node:timers/promises";
import type { FileSystemUIEntry } from "../../../../shared/channels/filesystem.ts";
import type { FileSystemItem } from "../../filesystem/paths/file-system-item.ts";
import { buildPathAncestry, generatePathId } from "./path-ids.ts";

/** Few enough that nobody notices. */
const ENTRIES_AT_ONCE = 1000;

/** Places items in a tree whose root lies so many folders below the vault's own. */
export async function buildTreeEntries(
  items: readonly FileSystemItem[],
  rootDepth: number,
): Promise<FileSystemUIEntry[]> {
  const ancestries = new Map<string, readonly string[]>();
  const ancestryOf = (segments: readonly string[]) => {
    // Siblings have the same folders above them, so they share one ancestry array. Items at the
    // top have "" as their key.
    const folder = segments.slice(0, -1).join("/");
    const ancestry = ancestries.get(folder) ?? buildPathAncestry(segments);
    ancestries.set(folder, ancestry);
    return ancestry;
  };

  const entries: FileSystemUIEntry[] = [];
  for (const [index, item] of items.entries()) {
    // Gives way before items 0, 1000, 2000 and so on: 2500 items make three pauses.
    if (index % ENTRIES_AT_ONCE === 0) await setImmediate();
    const segments = item.pathSegments.slice(rootDepth);
    // An item no deeper than the root has no segments left and gets no entry.
    if (segments.length > 0) entries.push(toEntry(item, segments, ancestryOf(segments)));
  }
  return entries;
}

/**
 * Takes segments that are already cut to the root, so id, path and depth are relative to it: ["g",
 * "events"] has the path "g/events" and depth 1.
 */
export function toEntry(
  { name, type, size, modifiedAt, extension, mimeType }: FileSystemItem,
  segments: readonly string[],
  pathAncestry: readonly string[],
): FileSystemUIEntry {
  return {
    id: generatePathId(segments),
    name,
    path: segments.join("/"),
    pathAncestry,
    isDirectory: type === "directory",
    size,
    mtime: modifiedAt,
    extension,
    mimeType,
    depth: segments.length - 1,
  };
}
