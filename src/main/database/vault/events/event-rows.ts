/** Counts are the event's own, except for words and characters: these are the datastore's totals afterwards. */
interface DatastoreEventRow {
  readonly eventId: number;
  /** Missing once the datastore is gone. Its guid stays. */
  readonly datastoreId: number | null;
  readonly datastoreGuid: string;
  readonly metadata?: string | null;
}

/** Where the event's package lies; an event that wrote none has neither a sequence nor a path. */
interface PackageColumns {
  readonly eventSequence: number | null;
  readonly noPackage: 0 | 1;
  readonly eventPackagePath: string | null;
}

export interface ImportEventRow extends DatastoreEventRow, PackageColumns {
  readonly addedBlocks: number;
  readonly addedRootBlocks: number;
  readonly wordCount: number;
  readonly characterCount: number;
}

export interface UpdateEventRow extends ImportEventRow {
  readonly unchangedBlocks: number;
  readonly changedBlocks: number;
  readonly deletedBlocks: number;
  readonly unchangedRootBlocks: number;
  readonly changedRootBlocks: number;
  readonly deletedRootBlocks: number;
}

export interface RewindEventRow extends UpdateEventRow {
  readonly targetSequence: number;
  readonly sourceTipSequence: number;
  readonly reconstructedBlockCount: number | null;
  readonly reconstructedResourceCount: number | null;
}

export interface DeleteEventRow extends DatastoreEventRow {
  readonly deletedBlocks: number;
  readonly deletedRootBlocks: number;
}

export interface ReparseEventRow extends DatastoreEventRow, PackageColumns {
  readonly totalBlocks: number;
  readonly reparsedBlocks: number;
  readonly reparsedRootBlocks: number;
  readonly parserErrorCount: number;
  readonly startedAt: number;
  readonly completedAt: number | null;
  readonly durationMs: number | null;
  readonly parserVersion: string | null;
  readonly trigger: string;
}

export interface ExportEventRow extends DatastoreEventRow {
  readonly targetFormat: string;
  readonly outputPath: string;
  readonly totalBlocks: number;
  readonly filesCreated: number;
  readonly totalBytes: number;
  readonly qualityScore: number;
  readonly durationMs: number;
}

export type TypedEventRow =
  ImportEventRow | UpdateEventRow | RewindEventRow | DeleteEventRow | ReparseEventRow | ExportEventRow;
