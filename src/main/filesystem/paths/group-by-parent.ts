import type { FileSystemItem } from "./file-system-item.ts";

export function segmentsKey(segments: readonly string[]): string {
  return JSON.stringify(segments);
}

/** The items of each folder, under the folder's `segmentsKey`. The root counts as its own parent. */
export function groupByParent(items: readonly FileSystemItem[]): Map<string, FileSystemItem[]> {
  return Map.groupBy(items, (item) => segmentsKey(item.pathSegments.slice(0, -1)));
}
