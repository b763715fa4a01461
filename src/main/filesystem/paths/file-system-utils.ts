import type { Stats } from "node:fs";
import { buildTree } from "./build-tree.ts";
import type { FileSystemItem, FileSystemResult, MinimalFileSystemItem } from "./file-system-item.ts";
import { groupByParent } from "./group-by-parent.ts";
import { getStats, getTotalSize } from "./item-stats.ts";
import { getExtension, getMimeType } from "./mime-types.ts";
import type { VirtualPathScheme } from "./path-parser.ts";

type Segments = readonly string[];

export type SortCriterion = "name" | "size" | "modified" | "created";

/**
 * Typed as plain strings so that `includes` accepts any text, while `satisfies` still rejects an
 * entry that is not a scheme.
 */
const SCHEMES: readonly string[] = ["vault", "app", "system"] satisfies VirtualPathScheme[];

/**
 * `NAMES` is declared below, which works because it is read only when a comparison runs, after the
 * module has loaded.
 */
const COMPARISONS: Record<SortCriterion, (one: FileSystemItem, other: FileSystemItem) => number> = {
  name: (one, other) => NAMES.compare(one.name, other.name),
  size: (one, other) => one.size - other.size,
  modified: (one, other) => one.modifiedAt - other.modifiedAt,
  created: (one, other) => one.createdAt - other.createdAt,
};
const NAMES = new Intl.Collator();

/** Functions over roots, segment lists and items. None of them touches a file. */
export const FileSystemUtils = {
  buildTree,
  getExtension,
  getMimeType,
  getStats,
  getTotalSize,
  groupByParent,

  parseUriRoot(root: string): { scheme: VirtualPathScheme; authority?: string } {
    const end = root.indexOf("://");
    if (end === -1) throw new Error(`Invalid URI root: ${root}`);
    const scheme = root.slice(0, end);
    if (!SCHEMES.includes(scheme)) throw new Error(`Unknown URI scheme: ${scheme}`);
    return { scheme: scheme as VirtualPathScheme, authority: root.slice(end + 3) || undefined };
  },

  buildVaultRoot: (vaultId: string): string => `vault://${vaultId}`,

  // Undefined for a well-formed root of another scheme, but a malformed or unknown root throws.
  getVaultId(root: string): string | undefined {
    const { scheme, authority } = FileSystemUtils.parseUriRoot(root);
    return scheme === "vault" ? authority : undefined;
  },

  getScheme: (root: string): VirtualPathScheme => FileSystemUtils.parseUriRoot(root).scheme,

  validateUriRoot(root: string): boolean {
    try {
      const { scheme, authority } = FileSystemUtils.parseUriRoot(root);
      // A vault root needs an id, while the other schemes can stand alone.
      return scheme !== "vault" || authority !== undefined;
    } catch {
      return false;
    }
  },

  toDate: (milliseconds: number): Date => new Date(milliseconds),
  fromDate: (date: Date): number => date.getTime(),

  // Puts back the root and the full path that a result leaves out of its items, one item at a time
  // as the caller asks.
  *iterateItems({ uriRoot, items }: FileSystemResult): Generator<FileSystemItem> {
    for (const item of items) {
      yield { ...item, uriRoot, path: FileSystemUtils.buildPath(uriRoot, item.pathSegments) };
    }
  },

  toItems: (result: FileSystemResult): FileSystemItem[] => [...FileSystemUtils.iterateItems(result)],

  getParent: (segments: Segments): string[] => segments.slice(0, -1),
  getDepth: (segments: Segments): number => segments.length,

  /** From the topmost folder down to the path itself. */
  getAncestors: (segments: Segments): string[][] => segments.map((_, index) => segments.slice(0, index + 1)),

  isDescendant: (segments: Segments, ancestor: Segments): boolean =>
    segments.length > ancestor.length && sharedDepth(segments, ancestor) === ancestor.length,

  findCommonAncestor(paths: readonly Segments[]): string[] {
    const [first = [], ...others] = paths;
    // Comparing each path with the first is enough, since what all share must be a start of the
    // first. Shared depths of 2 and 3 give 2 segments. A single path is its own ancestor, and an
    // empty list gives an empty one.
    return first.slice(0, Math.min(first.length, ...others.map((path) => sharedDepth(first, path))));
  },

  getRelativePath(base: Segments, target: Segments): string[] {
    const shared = sharedDepth(base, target);
    // One step up for each base segment beyond the shared part, then down to the target. Equal
    // paths give an empty list.
    return [...base.slice(shared).map(() => ".."), ...target.slice(shared)];
  },

  segmentsEqual: (one: Segments, other: Segments): boolean =>
    one.length === other.length && sharedDepth(one, other) === one.length,

  buildPath: (root: string, segments: Segments): string => [root, ...segments].join("/"),

  parsePath(path: string): { uriRoot: string; pathSegments: string[] } {
    // The root reaches up to the first slash after "://". Empty segments are dropped afterwards,
    // so doubled or trailing slashes make no difference. The scheme is not checked against the
    // known ones, as `parseUriRoot` does.
    const [, uriRoot, rest] = /^(\w+:\/\/[^/]*)([\s\S]*)$/.exec(path) ?? [];
    if (uriRoot === undefined || rest === undefined) throw new Error(`Invalid path: ${path}`);
    return { uriRoot, pathSegments: rest.split("/").filter(Boolean) };
  },

  getChildren: (items: readonly FileSystemItem[], folder: Segments): FileSystemItem[] =>
    items.filter(
      ({ pathSegments }) =>
        pathSegments.length === folder.length + 1 && FileSystemUtils.isDescendant(pathSegments, folder),
    ),

  getDescendants: (items: readonly FileSystemItem[], folder: Segments): FileSystemItem[] =>
    items.filter(({ pathSegments }) => FileSystemUtils.isDescendant(pathSegments, folder)),

  filter: (
    items: readonly FileSystemItem[],
    predicate: (item: FileSystemItem) => boolean,
  ): FileSystemItem[] => items.filter(predicate),

  sort(
    items: readonly FileSystemItem[],
    criterion: SortCriterion,
    direction: "asc" | "desc" = "asc",
  ): FileSystemItem[] {
    const compare = COMPARISONS[criterion];
    // A criterion from outside the type, which can happen at run time, leaves the order as it is
    // but still gives a new array.
    if (!compare) return [...items];
    // Descending swaps the arguments instead of reversing the result, so equal items keep their
    // given order both ways.
    return items.toSorted((one, other) => (direction === "desc" ? compare(other, one) : compare(one, other)));
  },

  fromStats(_physicalPath: string, stats: Stats, uriRoot: string, pathSegments: Segments): FileSystemItem {
    const item = FileSystemUtils.createMinimalItem(uriRoot, pathSegments);
    return {
      ...item,
      type: stats.isDirectory() ? "directory" : stats.isFile() ? "file" : "symlink",
      size: stats.size,
      mimeType: getMimeType(item.extension),
      createdAt: stats.birthtime.getTime(),
      modifiedAt: stats.mtime.getTime(),
      accessedAt: stats.atime.getTime(),
      birthTime: stats.birthtime.getTime(),
      mode: stats.mode,
    };
  },

  createMinimalItem(uriRoot: string, pathSegments: Segments): MinimalFileSystemItem {
    // The root has no segments, so its name is empty, and with it the extension.
    const name = pathSegments.at(-1) ?? "";
    const path = FileSystemUtils.buildPath(uriRoot, pathSegments);
    return { uriRoot, pathSegments, name, extension: getExtension(name), path };
  },
};

/** How many leading segments two paths have in common. */
function sharedDepth(one: Segments, other: Segments): number {
  // Past the end of a shorter `other` the lookup gives undefined, which differs from any segment,
  // so the count stops at its length. If nothing differs, `one` is wholly a start of `other`.
  const differing = one.findIndex((segment, index) => segment !== other[index]);
  return differing === -1 ? one.length : differing;
}
