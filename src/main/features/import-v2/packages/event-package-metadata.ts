import type { ImportStatistics } from "../../../../../shared/imports/import-statistics.ts";

export const METADATA_SCHEMA_VERSION = "kestrune.event-package.v1";

/** How many blocks an event left, and how many it changed. */
export interface EventDiffStats {
  readonly totalBlocks: number;
  readonly added: number;
  readonly modified: number;
  readonly deleted: number;
  readonly unchanged: number;
}

/** What `metadata.json` tells of an event package. Times are ISO 8601 texts. */
export interface EventPackageMetadata {
  readonly schemaVersion: string;
  readonly importId: string;
  readonly sequence: number;
  readonly datastoreGuid: string;
  readonly datasourceName: string;
  readonly startedAt: string;
  readonly importType: string;
  readonly status: "pending" | "complete" | "failed";
  readonly previousSequence?: number;
  readonly error?: string;
  readonly completedAt?: string;
  readonly durationMs?: number;
  readonly stats?: EventDiffStats & { readonly resourcesProcessed: number };
  readonly files?: {
    readonly blocks: string;
    readonly diff: string;
    readonly resources: readonly string[];
    readonly data?: readonly string[];
  };
  readonly statistics?: ImportStatistics;
}

export interface EventCommitOptions {
  readonly statistics: ImportStatistics;
  readonly diffStats?: EventDiffStats;
  /** The names under which the event's attachments are stored. */
  readonly resourceFilenames?: readonly string[];
  /** The folders below `data/` that the event filled. */
  readonly dataFolders?: readonly string[];
}
