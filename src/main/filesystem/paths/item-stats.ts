/*
 * Sums up a list of items in one object: counts, sizes, and the files that stand out by size or
 * creation time. Folders are never picked as largest, oldest or newest.
 */
import type { FileSystemItem } from "./file-system-item.ts";

export interface ItemStats {
  readonly totalFiles: number;
  readonly totalDirectories: number;
  readonly totalSize: number;
  readonly averageSize: number;
  readonly largestFile?: FileSystemItem;
  readonly oldestFile?: FileSystemItem;
  readonly newestFile?: FileSystemItem;
}

export function getTotalSize(items: readonly FileSystemItem[]): number {
  return items.reduce((total, item) => total + item.size, 0);
}

export function getStats(items: readonly FileSystemItem[]): ItemStats {
  const files = items.filter((item) => item.type === "file");
  const totalSize = getTotalSize(items);
  // Without files the average is 0, which avoids dividing by zero, and the three picked files are
  // undefined. The oldest is found by negating the time, so that the earliest measures most.
  return {
    totalFiles: files.length,
    totalDirectories: items.filter((item) => item.type === "directory").length,
    totalSize,
    averageSize: files.length > 0 ? totalSize / files.length : 0,
    largestFile: firstWithMost(files, (file) => file.size),
    oldestFile: firstWithMost(files, (file) => -file.createdAt),
    newestFile: firstWithMost(files, (file) => file.createdAt),
  };
}

function firstWithMost(files: FileSystemItem[], measure: (file: FileSystemItem) => number) {
  // `>=` keeps the earlier file on a tie.
  return files.reduce<FileSystemItem | undefined>(
    (best, file) => (best && measure(best) >= measure(file) ? best : file),
    undefined,
  );
}
