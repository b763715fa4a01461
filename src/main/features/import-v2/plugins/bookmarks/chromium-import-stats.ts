import type { UidStrategy } from "./chromium-bookmark-tree.ts";

export interface ChromiumImportStats {
  filesParsed: number;
  sourceScopeCount: number;
  rootCount: number;
  folderCount: number;
  bookmarkCount: number;
  blockCount: number;
  emptyFolderCount: number;
  diagnosticsCount: number;
  readonly uidStrategies: Record<UidStrategy, number>;
}

export const createEmptyStats = (): ChromiumImportStats => ({
  filesParsed: 0,
  sourceScopeCount: 0,
  rootCount: 0,
  folderCount: 0,
  bookmarkCount: 0,
  blockCount: 0,
  emptyFolderCount: 0,
  diagnosticsCount: 0,
  uidStrategies: {
    "valid-guid": 0,
    "missing-guid-fallback": 0,
    "invalid-guid-fallback": 0,
    "duplicate-guid-fallback": 0,
  },
});

export function tickUidStrategy({ uidStrategies }: ChromiumImportStats, strategy: UidStrategy): void {
  uidStrategies[strategy] += 1;
}
