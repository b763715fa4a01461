import type { EntryChanges } from "./entry-changes.ts";
import type { LeftOut } from "./left-out.ts";

/** What of its source an export doesn't hold, such as other notebooks. The vault keeps it as it is. */
export interface MissingParts {
  readonly count: number;
  /** The first of them. */
  readonly names: readonly string[];
}

/** What an import did to its datastore, and how long it took. Durations are milliseconds. */
export interface ImportStatistics {
  datastore: { rootBlockCount: number; blockCount: number; wordCount: number; charCount: number };
  activity: {
    rootBlocksAdded: number;
    rootBlocksModified: number;
    rootBlocksDeleted: number;
    rootBlocksUnchanged: number;
    blocksAdded: number;
    blocksModified: number;
    blocksDeleted: number;
    blocksUnchanged: number;
    /** Of the unchanged ones, those that are stored anew, though a reader would notice no difference. */
    blocksTouched?: number;
    wordCountDelta: number;
    charCountDelta: number;
    actualBlocksDeleted?: number;
    cascadeDeletedBlocks?: number;
    actualBlockCountAfter?: number;
    /** By how much the rows counted differ from those expected; absent when they agree. */
    countIdentityResidual?: number;
  };
  entries?: EntryChanges;
  timing: {
    totalDuration: number;
    stages: {
      extraction: number;
      transformation: number;
      diffCalculation: number;
      hierarchyResolution: number;
      contentParsing: number;
      databaseWrite: number;
      cleanup: number;
    };
    workers: { extractionWorker: number; transformWorker: number; dbWriteWorker: number };
  };
  resources?: {
    total: number;
    copied: number;
    /** Those that the source didn't have before. */
    added?: number;
    deduplicated: number;
    totalBytes: number;
    deduplicatedBytes: number;
  };
  leftOut?: LeftOut;
  missingParts?: MissingParts;
  /** Whether the vault has kept texts because the source could not be read where they were. Older packages don't tell. */
  isPartlyUnread?: boolean;
  /** Of what the vault has kept though the files lacked it, or had it in an earlier state. Nothing when they lacked nothing. */
  keptChecksum?: string;
}

export function emptyImportStatistics(): ImportStatistics {
  return {
    datastore: { rootBlockCount: 0, blockCount: 0, wordCount: 0, charCount: 0 },
    activity: {
      rootBlocksAdded: 0,
      rootBlocksModified: 0,
      rootBlocksDeleted: 0,
      rootBlocksUnchanged: 0,
      blocksAdded: 0,
      blocksModified: 0,
      blocksDeleted: 0,
      blocksUnchanged: 0,
      wordCountDelta: 0,
      charCountDelta: 0,
    },
    timing: {
      totalDuration: 0,
      stages: {
        extraction: 0,
        transformation: 0,
        diffCalculation: 0,
        hierarchyResolution: 0,
        contentParsing: 0,
        databaseWrite: 0,
        cleanup: 0,
      },
      workers: { extractionWorker: 0, transformWorker: 0, dbWriteWorker: 0 },
    },
  };
}
