export const FINDING_STATES = ["new", "update", "unchanged", "choose"] as const;
/** "choose" when its content is in the vault already, imported from another place. */
export type FindingState = (typeof FINDING_STATES)[number];

/** Where the report shows a finding. An ignored one is in no other group. */
export const FINDING_GROUPS = [...FINDING_STATES, "ignored"] as const;
export type FindingGroup = (typeof FINDING_GROUPS)[number];

export type FindingMatch = "path" | "hash" | "none";
export type DetectionConfidence = "possible" | "likely" | "certain";
export type FindingApplyStatus = "pending" | "queued" | "importing" | "done" | "failed";
export type DiscoveryScanStatus = "scanning" | "completed" | "cancelled" | "failed";

/** A file that an importer can read, as one scan found it. */
export interface DiscoveryFinding {
  readonly _id: number;
  readonly scan_id: number;
  readonly source_path: string;
  readonly datasource: string;
  readonly state: FindingState;
  readonly content_sha256: string | null;
  readonly size_bytes: number;
  readonly mtime_ms: number;
  readonly target_datastore_guid: string | null;
  readonly target_datastore_name: string | null;
  readonly match_method: FindingMatch;
  readonly confidence: DetectionConfidence;
  readonly selected: number;
  readonly apply_status: FindingApplyStatus;
  readonly apply_import_id: string | null;
  readonly error: string | null;
}

export interface ReportedFinding extends DiscoveryFinding {
  /** 1 when the user ignores its file. */
  readonly ignored: number;
}

export interface DiscoveryReport {
  readonly findings: readonly ReportedFinding[];
  /** Of the group that was asked for, or of all that aren't ignored. */
  readonly total: number;
  readonly counts: Readonly<Record<FindingGroup, number>>;
}

export interface DiscoveryScanState {
  readonly status: DiscoveryScanStatus;
  readonly scannedCount: number;
  readonly foundCount: number;
  readonly rootPaths: readonly string[];
  readonly startedMs: number;
  readonly endedMs: number | null;
  /** How many places could not be entered for lack of permission. */
  readonly skippedRoots?: number;
}

export interface DatastoreCandidate {
  readonly guid: string;
  readonly name: string;
  readonly suggested: boolean;
}

export interface AppliedSelection {
  readonly dispatched: number;
  readonly skipped: number;
  readonly failed?: number;
}
