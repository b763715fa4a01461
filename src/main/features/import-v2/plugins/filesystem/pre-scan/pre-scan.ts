/*
 * Walks a folder once and sums up what it holds: counts by kind and by reason of exclusion, sizes,
 * frequent endings and the largest top-level folders. Entries that the walk yields go through
 * `Tally.add`, while those left out arrive as warnings and raise counters on the same `counts`
 * object. A walk that hits the ceiling or throws still leads to the one return at the end, which
 * ranks whatever has been gathered by then.
 */
import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../../../libs/message-of.ts";
import { fileInICloud } from "../../../shared/file-in-icloud.ts";
import type { ExcludeReason } from "../walk/evaluate-exclude.ts";
import { extensionOf, nameOf } from "../walk/name-of.ts";
import { type WalkOptions, walk } from "../walk/walk.ts";
import type { WalkedEntry } from "../walk/walked-entry.ts";
import { type CloudSyncDetection, detectCloudSyncProvider } from "./detect-cloud-sync-provider.ts";

export interface PreScanOptions
  extends Pick<
    WalkOptions,
    | "includeHidden"
    | "isComplete"
    | "userExcludes"
    | "isLeftOut"
    | "treatPackageBundlesAsFolders"
    | "maxDepth"
    | "cancellationToken"
  > {
  /** How many entries are counted at most. */
  readonly ceiling?: number | undefined;
  /** Hears of each file, by its path from the folder down. */
  readonly onFile?: (relativePath: string) => void;
  /** Hears of each file that lies in iCloud only, by the path that it would have. */
  readonly onFileInICloud?: (relativePath: string) => void;
}

export interface TopLevelFolder {
  readonly relativePath: string;
  readonly fileCount: number;
  readonly folderCount: number;
  readonly sizeBytes: number;
}

/** What a folder holds, without a look into its files. */
export interface PreScanResult {
  readonly rootPath: string;
  readonly truncated: boolean;
  /**
   * Absent when the walk came to its end, in step with `truncated`.
   */
  readonly truncationReason?: "ceiling-reached" | "walker-error";
  readonly walkErrorMessage?: string;
  readonly ceiling: number;
  readonly totalEntries: number;
  readonly fileCount: number;
  readonly folderCount: number;
  readonly symlinkCount: number;
  readonly unreadableCount: number;
  readonly excludedHidden: number;
  readonly excludedNoise: number;
  readonly excludedBlacklisted: number;
  readonly excludedUserRule: number;
  readonly packageBundleCount: number;
  readonly iCloudPlaceholderCount: number;
  readonly windowsOnlineOnlyCount: 0;
  readonly maxDepth: number;
  readonly totalSizeBytes: number;
  /** The most frequent ones first. */
  readonly topExtensions: readonly { readonly extension: string; readonly count: number }[];
  /**
   * How many distinct endings didn't fit into `topExtensions`, not how many files have them.
   */
  readonly extensionOverflowCount: number;
  /** Those with the most entries first. */
  readonly topLevelFolders: readonly TopLevelFolder[];
  readonly cloudSync: CloudSyncDetection;
}

type Mutable<Type> = { -readonly [Key in keyof Type]: Type[Key] };

export const DEFAULT_PRE_SCAN_CEILING = 500_000;
const TOP_EXTENSIONS_LIMIT = 10;
const TOP_LEVEL_FOLDER_LIMIT = 20;

/**
 * The values must be names of counters in `Tally`, as `add` uses them as keys. A new kind of entry
 * needs a line here and a counter there.
 */
export const COUNTER_OF_KIND = {
  file: "fileCount",
  folder: "folderCount",
  symlink: "symlinkCount",
  unreadable: "unreadableCount",
} as const;

/**
 * `satisfies` makes the compiler ask for a counter as soon as `ExcludeReason` gains a member, and
 * the keys also serve to tell exclusions from other warnings.
 */
export const COUNTER_OF_EXCLUSION = {
  dotfile: "excludedHidden",
  noise: "excludedNoise",
  "mandatory-blacklist": "excludedBlacklisted",
  "user-rule": "excludedUserRule",
} as const satisfies Record<ExcludeReason, string>;

const logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2.plugins.filesystem.pre-scan");

/** Counts what a folder holds. Never fails: trouble stands in the result. */
export async function preScan(rootPath: string, options: PreScanOptions = {}): Promise<PreScanResult> {
  // What remains in `which` goes to the walk as it is; the ceiling and the two listeners are
  // handled here.
  const { ceiling = DEFAULT_PRE_SCAN_CEILING, onFile, onFileInICloud, ...which } = options;
  const tally = new Tally();
  // The same object that the tally changes, so the loop below sees the current totals.
  const { counts } = tally;
  let truncation: Pick<PreScanResult, "truncationReason" | "walkErrorMessage"> = {};
  try {
    const entries = walk(rootPath, {
      ...which,
      followRootLink: true,
      hashSizeThresholdBytes: null,
      skipHeadBytes: true,
      onWarning: (warning) => {
        const { reason, standsFor } = warning;
        // Warnings for other reasons are passed over, as they have no counter.
        if (!(reason in COUNTER_OF_EXCLUSION)) return;
        counts[COUNTER_OF_EXCLUSION[reason as ExcludeReason]] += 1;
        // A placeholder that a user rule or the blacklist leaves out has that reason instead, so
        // it isn't counted as one.
        if (reason === "dotfile") tally.notePlaceholder(nameOf(warning));
        // Set only if the file behind the placeholder would have been taken had it been here.
        if (standsFor !== undefined) onFileInICloud?.(standsFor);
      },
    });
    for await (const entry of entries) {
      tally.add(entry);
      if (entry.kind === "file") onFile?.(entry.relativePath);
      // The entry is counted before the comparison, so a folder with exactly as many entries as
      // the ceiling is reported as truncated too. Leaving the loop by `break` also closes the
      // walk's iterator.
      if (counts.totalEntries < ceiling) continue;
      truncation = { truncationReason: "ceiling-reached" };
      break;
    }
  } catch (error) {
    // An error thrown by `onFile` ends up here as well, since it is called inside the loop.
    const walkErrorMessage = messageOf(error);
    truncation = { truncationReason: "walker-error", walkErrorMessage };
    const { totalEntries: partialEntries } = counts;
    logger.warn("pre-scan.walker_error", { rootPath, err: walkErrorMessage, partialEntries });
  }
  // An untouched `truncation` spreads to nothing, so a full walk has neither a reason nor a
  // message.
  return {
    rootPath,
    truncated: truncation.truncationReason !== undefined,
    ...truncation,
    ceiling,
    ...counts,
    windowsOnlineOnlyCount: 0,
    ...tally.rank(),
    cloudSync: detectCloudSyncProvider(rootPath),
  };
}

/** Its memory doesn't grow with the number of files. */
class Tally {
  readonly counts = {
    totalEntries: 0,
    fileCount: 0,
    folderCount: 0,
    symlinkCount: 0,
    unreadableCount: 0,
    excludedHidden: 0,
    excludedNoise: 0,
    excludedBlacklisted: 0,
    excludedUserRule: 0,
    packageBundleCount: 0,
    iCloudPlaceholderCount: 0,
    maxDepth: 0,
    totalSizeBytes: 0,
  };
  /**
   * Has one item per distinct ending, not per file.
   */
  readonly #extensions = new Map<string, number>();
  readonly #folders = new Map<string, Mutable<TopLevelFolder>>();

  /**
   * Takes in one entry. Call it once per entry, as it doesn't notice repeats.
   */
  add(entry: WalkedEntry): void {
    const { counts } = this;
    const { kind, depth, stat } = entry;
    counts.totalEntries += 1;
    counts.maxDepth = Math.max(counts.maxDepth, depth);
    counts[COUNTER_OF_KIND[kind]] += 1;
    if (stat.isPackageBundle) counts.packageBundleCount += 1;
    if (kind === "file") {
      const name = nameOf(entry);
      // With `isComplete`, placeholders aren't left out but come as ordinary files, so they have
      // to be noticed here too.
      this.notePlaceholder(name);
      counts.totalSizeBytes += stat.size ?? 0;
      // The leading dot goes first, so that a name such as `.profile` isn't taken for an ending.
      const extension = extensionOf(name.replace(/^\./, ""));
      if (extension) this.#extensions.set(extension, (this.#extensions.get(extension) ?? 0) + 1);
    }
    this.#addToFolder(entry);
  }

  notePlaceholder(name: string): void {
    if (fileInICloud(name) !== undefined) this.counts.iCloudPlaceholderCount += 1;
  }

  /**
   * Sorts copies and leaves the tally as it was. Names break ties, so the order doesn't depend on
   * the order of the walk.
   */
  rank(): Pick<PreScanResult, "topExtensions" | "extensionOverflowCount" | "topLevelFolders"> {
    const extensions = [...this.#extensions].map(([extension, count]) => ({ extension, count }));
    // Ranks by the number of entries, not by bytes. A folder counts itself: `small` with
    // `deep/er.txt` has 2 folders and 1 file, so 3.
    const sizeOf = ({ fileCount, folderCount }: TopLevelFolder) => fileCount + folderCount;
    return {
      topExtensions: extensions
        .sort((one, other) => other.count - one.count || one.extension.localeCompare(other.extension))
        .slice(0, TOP_EXTENSIONS_LIMIT),
      extensionOverflowCount: Math.max(0, extensions.length - TOP_EXTENSIONS_LIMIT),
      topLevelFolders: [...this.#folders.values()]
        .sort(
          (one, other) => sizeOf(other) - sizeOf(one) || one.relativePath.localeCompare(other.relativePath),
        )
        .slice(0, TOP_LEVEL_FOLDER_LIMIT),
    };
  }

  #addToFolder({ kind, depth, stat, relativePath }: WalkedEntry): void {
    // Skips the root and whatever lies directly in it without being a folder, so loose files and
    // packages there get no row.
    if (depth === 0 || (depth === 1 && kind !== "folder")) return;
    const slash = relativePath.indexOf("/");
    // The first part of the path names the row: `small/deep/er.txt` belongs to `small`, and the
    // entry `small` itself has no slash and opens the same row.
    const name = slash < 0 ? relativePath : relativePath.slice(0, slash);
    const folder = this.#folders.get(name) ?? {
      relativePath: name,
      fileCount: 0,
      folderCount: 0,
      sizeBytes: 0,
    };
    this.#folders.set(name, folder);
    // Whatever isn't a folder is a file here, links and unreadable entries included, although
    // `counts` keeps those apart.
    folder[kind === "folder" ? "folderCount" : "fileCount"] += 1;
    // The size of the top-level folder's own entry stays out, but that of folders below it is
    // added, unlike in `totalSizeBytes`, which sums files alone.
    if (depth > 1) folder.sizeBytes += stat.size ?? 0;
  }
}
