import { COUNTER_OF_EXCLUSION, COUNTER_OF_KIND } from "./pre-scan/pre-scan.ts";
import type { ExcludeReason } from "./walk/evaluate-exclude.ts";
import type { WalkWarning } from "./walk/walk.ts";
import type { WalkedEntry } from "./walk/walked-entry.ts";

/** What an import has met in its folder, and what it has left out. */
export class FilesystemStats {
  readonly counts = {
    fileCount: 0,
    folderCount: 0,
    symlinkCount: 0,
    unreadableCount: 0,
    packageBundleCount: 0,
    totalSizeBytes: 0,
    excludedHidden: 0,
    excludedNoise: 0,
    excludedBlacklisted: 0,
    excludedUserRule: 0,
  };

  tick({ kind, stat }: WalkedEntry): void {
    const counter = COUNTER_OF_KIND[kind];
    if (!counter) throw new Error(`tickStats: unknown WalkedKind: ${kind}`);
    this.counts[counter] += 1;
    if (stat.isPackageBundle) this.counts.packageBundleCount += 1;
    if (kind === "file") this.counts.totalSizeBytes += stat.size ?? 0;
  }

  /** Whether the entry was left out on purpose. */
  tickExclusion({ reason }: WalkWarning): boolean {
    if (!(reason in COUNTER_OF_EXCLUSION)) return false;
    this.counts[COUNTER_OF_EXCLUSION[reason as ExcludeReason]] += 1;
    return true;
  }
}
