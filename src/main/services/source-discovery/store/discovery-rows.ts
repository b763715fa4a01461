import type {
  DetectionConfidence,
  DiscoveryFinding,
  DiscoveryScanStatus,
} from "../../../../../shared/source-discovery/discovery-report.ts";
import type { FindingResolution } from "../scan/discovery-scan-run.ts";

export interface DiscoveryScanRow {
  readonly _id: number;
  /** A JSON list. */
  readonly root_paths: string;
  readonly status: DiscoveryScanStatus;
  readonly scanned_count: number;
  readonly found_count: number;
  readonly started_ms: number;
  readonly ended_ms: number | null;
}

export interface ScanCounts {
  readonly scannedCount: number;
  readonly foundCount: number;
}

/** What a scan says of a file. The rest of its row belongs to its import. */
export type ObservedFinding = Omit<
  DiscoveryFinding,
  "_id" | "selected" | "apply_status" | "apply_import_id" | "error"
>;

export const toColumns = ({
  state,
  targetDatastoreGuid,
  targetDatastoreName,
  matchMethod,
  confidence,
}: FindingResolution) => ({
  state,
  target_datastore_guid: targetDatastoreGuid ?? null,
  target_datastore_name: targetDatastoreName ?? null,
  match_method: matchMethod,
  confidence,
});

export interface ObservedSource {
  readonly source_path: string;
  readonly content_sha256: string;
  readonly datasource: string;
  readonly size_bytes: number;
  readonly mtime_ms: number;
  readonly detection_confidence: DetectionConfidence;
  readonly first_seen_ms: number;
  readonly last_seen_ms: number;
}

export interface ImportedSource {
  readonly sourcePath: string;
  readonly datastoreGuid: string;
  readonly importedSha256: string;
  readonly importedAtMs: number;
  readonly contentSha256?: string;
  readonly datasource?: string;
  readonly sizeBytes?: number;
  readonly mtimeMs?: number;
  readonly detectionConfidence?: DetectionConfidence;
}

/** Where a file's content went, if it was ever imported. */
export interface SourceProvenance {
  readonly sourcePath: string;
  readonly datastoreGuid: string | null;
  readonly importedSha256: string | null;
}

/** A folder of which a source was made. */
export interface ImportedFolder {
  /** Without their folders. */
  readonly fileNames: ReadonlySet<string>;
  /** When it was read last, in Unix time in milliseconds. */
  readonly importedAt: number;
}

/** A copy of a file from which a source was made. */
export interface KeptFile {
  readonly path: string;
  readonly sizeBytes: number;
}

/** By which a file counts as unchanged without being read. */
export interface KnownFile {
  readonly size: number;
  readonly mtimeMs: number;
  readonly sha256: string;
}
