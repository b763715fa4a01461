/*
 * Selects, orders and shortens lists of items by the data they already carry, without reading the
 * disk. An item has to pass every condition of the filter; what remains is sorted by one key and
 * then cut to the limit. The list handed in keeps its order, because filtering makes a new array
 * before the sort.
 */
import type { FileFolderItem } from "../../libs/file-folder-item.ts";

export interface FileFolderPattern {
  /**
   * Searched for anywhere in the text, so a pattern for a whole name needs anchors.
   */
  readonly regex: RegExp;
  /** An item that matches is left out. */
  readonly negate?: boolean;
}

/**
 * `isDirectory` and `isFile` admit a kind, and leaving one out refuses it: `{ isDirectory: true }`
 * drops all files. The defaults of `filterFileFolderItems` replace a missing filter, not missing
 * fields.
 */
export interface FileFolderFilter {
  readonly isDirectory?: boolean;
  readonly isFile?: boolean;
  /** Without the dot. */
  readonly extensions?: readonly string[];
  readonly fileNames?: readonly FileFolderPattern[];
  readonly filePaths?: readonly FileFolderPattern[];
}

export interface FileFolderSort {
  readonly type: "name" | "created" | "modified";
  readonly direction: "asc" | "desc";
}

type Comparison = (one: FileFolderItem, other: FileFolderItem) => number;

const COMPARISONS: Readonly<Record<FileFolderSort["type"], Comparison>> = {
  // Compares code units, not letters of a locale, so "Z" comes before "a".
  name: (one, other) => (one.name < other.name ? -1 : Number(one.name > other.name)),
  created: (one, other) => one.createdTime.getTime() - other.createdTime.getTime(),
  modified: (one, other) => one.modifiedTime.getTime() - other.modifiedTime.getTime(),
};

/** The items that pass the filter, sorted; the newest first unless told otherwise. */
export function filterFileFolderItems(
  items: readonly FileFolderItem[],
  filter: FileFolderFilter = { isDirectory: true, isFile: true },
  sortBy: FileFolderSort = { type: "modified", direction: "desc" },
  limit = 0,
): FileFolderItem[] {
  const sorted = items.filter((item) => passes(item, filter)).sort(comparisonFor(sortBy));
  // Zero or less means no limit.
  return limit > 0 ? sorted.slice(0, limit) : sorted;
}

function passes(item: FileFolderItem, filter: FileFolderFilter): boolean {
  const { extensions, fileNames, filePaths } = filter;
  if (item.isDirectory && !filter.isDirectory) return false;
  if (item.isFile && !filter.isFile) return false;
  if (extensions && !hasExtension(item, extensions)) return false;
  if (fileNames && !matches(item.name, fileNames)) return false;
  return !filePaths || matches(item.path, filePaths);
}

function hasExtension({ name }: FileFolderItem, extensions: readonly string[]): boolean {
  const ending = name.slice(name.lastIndexOf(".") + 1).toLowerCase();
  return ending !== "" && extensions.some((extension) => extension.toLowerCase() === ending);
}

function matches(text: string, patterns: readonly FileFolderPattern[]): boolean {
  // Not `test`, which remembers its place in expressions with the flag "g".
  const found = ({ regex }: FileFolderPattern) => text.search(regex) >= 0;
  const excluding = patterns.filter(({ negate }) => negate);
  const including = patterns.filter(({ negate }) => !negate);
  // An excluding match outweighs any including one. With /^a/ and a negated /log$/, "a.txt"
  // passes, while "a.log" and "b.txt" do not.
  return !excluding.some(found) && (including.length === 0 || including.some(found));
}

function comparisonFor({ type, direction }: FileFolderSort): Comparison {
  const sign = direction === "asc" ? 1 : -1;
  return (one, other) => {
    // `hasOwn` also refuses inherited names such as "toString", which a plain lookup would find.
    if (!Object.hasOwn(COMPARISONS, type)) throw new Error(`Unknown sortBy.type ${type}`);
    return sign * COMPARISONS[type](one, other);
  };
}
