/*
 * Lists folders as items with full details and builds searches, pages, comparisons and trees on
 * top of those lists. A listing first gets its path through permit, then walks the folder, turns
 * each entry into an item, drops what the filter refuses, and only then sorts and cuts. The public
 * methods call one another rather than walk again: paging uses the one-level listing, while
 * search, comparison and tree use the recursive one. Such a call therefore also records the quota
 * and the tracked operation of the listing beneath it. No state is kept between calls, so a page's
 * cursor is only a position in a list made anew.
 */
import { mapConcurrently } from "../../libs/map-concurrently.ts";
import type { FileStat } from "../adapters/storage-adapter.ts";
import { childPath } from "../paths/child-path.ts";
import type { FileSystemItem, FileSystemResult, FileSystemTreeNode } from "../paths/file-system-item.ts";
import { FileSystemUtils } from "../paths/file-system-utils.ts";
import { convertToFileSystemItem, depthOf } from "./convert-to-file-system-item.ts";
import { matchesFilter } from "./matches-filter.ts";
import { type NameMatchType, nameMatcher } from "./name-matcher.ts";
import { PhysicalPaths } from "./physical-paths.ts";
import { type ItemOrder, sortItems } from "./sort-items.ts";
import { ENTRIES_AT_ONCE, walkFolder } from "./walk-folder.ts";

export interface ListOptions {
  /** With their leading dot. Folders are listed whatever they are called. */
  readonly extensions?: readonly string[];
  /**
   * Read by the filter together with the extensions, so it takes effect before sorting and before
   * the limit.
   */
  readonly includeHidden?: boolean;
  readonly sortBy?: ItemOrder;
  /** At most this many items; 0 stands for all. */
  readonly limit?: number;
  /**
   * Costs one more listing for each folder in the result, which is why the counting comes after
   * the cut.
   */
  readonly includeChildCount?: boolean;
  /** The folder's own entries have depth 1. */
  readonly maxDepth?: number;
  /** Where a page begins, as the page before told. */
  readonly cursor?: string;
}

/**
 * The listing options pass unchanged to the recursive listing, so filter, depth and limit shape
 * what the query gets to see.
 */
export interface SearchOptions extends ListOptions {
  readonly matchType?: NameMatchType;
}

/**
 * Items in added, modified and unchanged come from the second folder, those in removed from the
 * first.
 */
export interface DirectoryComparison {
  readonly added: FileSystemItem[];
  readonly removed: FileSystemItem[];
  readonly modified: FileSystemItem[];
  readonly unchanged: FileSystemItem[];
}

/** Lists, searches and compares folders with all that is known of their entries. */
export abstract class DetailedListings extends PhysicalPaths {
  async listDirectoryDetailed(path: string, options?: ListOptions): Promise<FileSystemItem[]> {
    const folder = this.permit("read", path);
    // Counted before the filter, so the tracked number of filtered entries includes those that the
    // limit cut. With 10 entries, 6 admitted and a limit of 4, count is 4 and filtered is 6.
    let entryCount = 0;
    const admitted = await walkFolder(
      this.infrastructure,
      folder,
      (entryPath, stat) => {
        entryCount += 1;
        return admit(entryPath, stat, options);
      },
      1,
    );
    const listed = await sortAndCut(admitted, options);
    // Counts after the cut, so that folders which don't make it into the result are not listed for
    // nothing.
    const items = options?.includeChildCount ? await this.#countChildren(folder, listed) : listed;
    this.infrastructure.quotaTracker.recordList(this.ctx.id);
    this.trackOperation("listDetailed", folder, { count: items.length, filtered: entryCount - items.length });
    return items;
  }

  /** The items of a whole tree in one list, each folder followed by its own. */
  async listDirectoryRecursiveDetailed(path: string, options?: ListOptions): Promise<FileSystemItem[]> {
    const folder = this.permit("read", path);
    const admitted = await walkFolder(
      this.infrastructure,
      folder,
      (entryPath, stat) => admit(entryPath, stat, options),
      options?.maxDepth,
    );
    // The cut comes after the whole walk. A limit shortens the result but doesn't spare any
    // reading.
    const items = await sortAndCut(admitted, options);
    this.infrastructure.quotaTracker.recordList(this.ctx.id);
    this.trackOperation("listRecursiveDetailed", folder, {
      count: items.length,
      totalScanned: admitted.length,
    });
    return items;
  }

  async listDirectoryPaginated(
    path: string,
    options: ListOptions & { readonly limit: number },
  ): Promise<FileSystemResult> {
    const folder = this.permit("read", path);
    // Limit, cursor and child count are held back from the inner listing: it has to return the
    // whole sorted list for the slice to be right, and children are counted for the page alone.
    const { limit, cursor = "0", includeChildCount, ...listing } = options;
    const all = await this.listDirectoryDetailed(folder, listing);
    // A cursor that doesn't begin with a number gives NaN and so starts at 0. With cursor "100"
    // and limit 50 the page runs from 100 up to but not including 150 and is tracked as page 3.
    const start = Number.parseInt(cursor, 10) || 0;
    const end = start + limit;
    const page = all.slice(start, end);
    const items = includeChildCount ? await this.#countChildren(folder, page) : page;
    // With end at 150, a list of 150 items has no further page, while one of 151 has, and its
    // nextCursor is "150". A limit of 0 never announces another page.
    const hasMore = limit > 0 && end < all.length;
    this.trackOperation("listPaginated", folder, {
      page: Math.floor(start / limit) + 1,
      count: items.length,
      hasMore,
    });
    // The root is told once for the page and taken out of the items along with their paths. An
    // empty page has no item to ask, so the folder stands in.
    return {
      uriRoot: items[0]?.uriRoot ?? folder,
      items: items.map(({ uriRoot, path, ...item }) => item),
      totalCount: items.length,
      totalSize: FileSystemUtils.getTotalSize(items),
      hasMore,
      ...(hasMore && { nextCursor: String(end) }),
    };
  }

  /** Searches the names of a whole tree. A limit bounds the items searched, not those found. */
  async searchDetailed(path: string, query: string, options?: SearchOptions): Promise<FileSystemItem[]> {
    const folder = this.permit("read", path);
    const { matchType = "glob" } = options ?? {};
    const matches = nameMatcher(query, matchType);
    const items = await this.listDirectoryRecursiveDetailed(folder, options);
    // Matches the bare name, not the path, so a folder's name does not bring in what lies below
    // it.
    const found = items.filter(({ name }) => matches(name));
    this.trackOperation("searchDetailed", folder, { query, matchType, results: found.length });
    return found;
  }

  /** The items by their normalised paths; whatever can't be read is left out. */
  async getMultipleDetailed(paths: readonly string[]): Promise<Map<string, FileSystemItem>> {
    const { vfs, fai } = this.infrastructure;
    const permitted = paths.map((path) => this.normalizePath(path));
    // Every path is checked before the first stat, so one refused path fails the whole call
    // instead of shortening the result.
    for (const path of permitted) this.checkPermission("read", path);

    // The set drops duplicates, and grouping puts paths of the same provider next to each other.
    // The resulting map follows these groups, not the order of the request.
    const byProvider = Map.groupBy(new Set(permitted), (path) => vfs.resolveProvider(path));
    const found = await mapConcurrently([...byProvider.values()].flat(), ENTRIES_AT_ONCE, async (path) => {
      const stat = await fai.stat(vfs.resolveProvider(path), path).catch(() => undefined);
      return stat && ([path, convertToFileSystemItem(path, stat)] as const);
    });
    const items = new Map(found.filter((entry) => entry !== undefined));
    this.trackOperation("getMultiple", "", { requested: paths.length, found: items.size });
    return items;
  }

  /** What changed on the way from the first folder to the second. */
  async compareDirectories(
    pathA: string,
    pathB: string,
    options?: ListOptions,
  ): Promise<DirectoryComparison> {
    const folderA = this.normalizePath(pathA);
    const folderB = this.normalizePath(pathB);
    this.checkPermission("read", folderA);
    this.checkPermission("read", folderB);
    // Both rights were checked above, so a refused second folder fails before the first is walked.
    // The same options go to both sides, since a filter on one alone would show up as additions or
    // removals.
    const before = byRelativePath(folderA, await this.listDirectoryRecursiveDetailed(folderA, options));
    const after = byRelativePath(folderB, await this.listDirectoryRecursiveDetailed(folderB, options));

    const comparison = compareItems(before, after);
    const { added, removed, modified, unchanged } = comparison;
    this.trackOperation("compareDirectories", "", {
      pathA: folderA,
      pathB: folderB,
      added: added.length,
      removed: removed.length,
      modified: modified.length,
      unchanged: unchanged.length,
    });
    return comparison;
  }

  /**
   * Sorting and limit are applied to the flat list first, so the tree is built from what remains
   * of it.
   */
  async getDirectoryTree(path: string, options?: ListOptions): Promise<FileSystemTreeNode[]> {
    return FileSystemUtils.buildTree(await this.listDirectoryRecursiveDetailed(path, options));
  }

  /**
   * Works for direct entries of the folder only, as each path is put together from folder and
   * name. Items that aren't folders pass through unchanged, and a folder that can't be listed
   * counts as having 0 children.
   */
  async #countChildren(folder: string, items: readonly FileSystemItem[]): Promise<FileSystemItem[]> {
    const { vfs, fai } = this.infrastructure;
    return mapConcurrently(items, ENTRIES_AT_ONCE, async (item) => {
      if (item.type !== "directory") return item;
      const path = childPath(folder, item.name);
      const children = await fai.list(vfs.resolveProvider(path), path).catch(() => []);
      return { ...item, childCount: children.length, hasChildren: children.length > 0 };
    });
  }
}

function admit(path: string, stat: FileStat, options: ListOptions | undefined): FileSystemItem | undefined {
  const item = convertToFileSystemItem(path, stat);
  return !options || matchesFilter(item, options) ? item : undefined;
}

async function sortAndCut(items: FileSystemItem[], options: ListOptions = {}): Promise<FileSystemItem[]> {
  // Sorts a copy, which leaves the caller's array in the order of the walk.
  const sorted = [...items];
  await sortItems(sorted, options.sortBy);
  return options.limit ? sorted.slice(0, options.limit) : sorted;
}

function byRelativePath(folder: string, items: readonly FileSystemItem[]): Map<string, FileSystemItem> {
  // Dropping the folder's own segments makes the keys of two trees comparable. At depth 1, the
  // segments docs, a and b.md become the key a/b.md.
  const depth = depthOf(folder);
  return new Map(items.map((item) => [item.pathSegments.slice(depth).join("/"), item]));
}

function compareItems(
  before: ReadonlyMap<string, FileSystemItem>,
  after: ReadonlyMap<string, FileSystemItem>,
): DirectoryComparison {
  // A key found on both sides counts as modified when either the time or the size differs;
  // contents are not read. With a and b before, and b and c after, c is added, a is removed, and b
  // is modified or unchanged.
  const comparison: DirectoryComparison = { added: [], removed: [], modified: [], unchanged: [] };
  for (const [key, item] of after) {
    const old = before.get(key);
    if (!old) comparison.added.push(item);
    else if (old.modifiedAt !== item.modifiedAt || old.size !== item.size) comparison.modified.push(item);
    else comparison.unchanged.push(item);
  }
  for (const [key, item] of before) if (!after.has(key)) comparison.removed.push(item);
  return comparison;
}
