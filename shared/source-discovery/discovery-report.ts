import { z } from "zod";

export const FINDING_STATES = ["new", "update", "unchanged", "choose"] as const;
/** "choose" when its content is in the vault already, imported from another place. */
export type FindingState = (typeof FINDING_STATES)[number];

/** Where the report shows a finding. An ignored one is in no other group. */
export const FINDING_GROUPS = [...FINDING_STATES, "ignored"] as const;
export type FindingGroup = (typeof FINDING_GROUPS)[number];

const FINDING_MATCHES = ["path", "hash", "none"] as const;
export type FindingMatch = (typeof FINDING_MATCHES)[number];

const DETECTION_CONFIDENCES = ["possible", "likely", "certain"] as const;
export type DetectionConfidence = (typeof DETECTION_CONFIDENCES)[number];

const FINDING_APPLY_STATUSES = ["pending", "queued", "importing", "done", "failed"] as const;
export type FindingApplyStatus = (typeof FINDING_APPLY_STATUSES)[number];

const DISCOVERY_SCAN_STATUSES = ["scanning", "completed", "cancelled", "failed"] as const;
export type DiscoveryScanStatus = (typeof DISCOVERY_SCAN_STATUSES)[number];

const COUNT = z.int().min(0);

const DiscoveryFindingSchema = z.object({
  _id: z.int(),
  scan_id: z.int(),
  source_path: z.string(),
  datasource: z.string(),
  state: z.enum(FINDING_STATES),
  content_sha256: z.string().nullable(),
  size_bytes: COUNT,
  mtime_ms: z.int(),
  target_datastore_guid: z.string().nullable(),
  target_datastore_name: z.string().nullable(),
  match_method: z.enum(FINDING_MATCHES),
  confidence: z.enum(DETECTION_CONFIDENCES),
  selected: z.int(),
  apply_status: z.enum(FINDING_APPLY_STATUSES),
  apply_import_id: z.string().nullable(),
  error: z.string().nullable(),
});
/** A file that an importer can read, as one scan found it. */
export type DiscoveryFinding = Readonly<z.infer<typeof DiscoveryFindingSchema>>;

const ReportedFindingSchema = DiscoveryFindingSchema.extend({
  /** 1 when the user ignores its file. */
  ignored: z.int(),
});
export type ReportedFinding = Readonly<z.infer<typeof ReportedFindingSchema>>;

export const DiscoveryReportSchema = z.object({
  findings: z.array(ReportedFindingSchema).readonly(),
  /** Of the group that was asked for, or of all that aren't ignored. */
  total: COUNT,
  counts: z.record(z.enum(FINDING_GROUPS), COUNT),
});
export type DiscoveryReport = Readonly<z.infer<typeof DiscoveryReportSchema>>;

export const DiscoveryScanStateSchema = z.object({
  status: z.enum(DISCOVERY_SCAN_STATUSES),
  scannedCount: COUNT,
  foundCount: COUNT,
  rootPaths: z.array(z.string()).readonly(),
  startedMs: z.int(),
  endedMs: z.int().nullable(),
  /** How many places could not be entered for lack of permission. */
  skippedRoots: COUNT.optional(),
});
export type DiscoveryScanState = Readonly<z.infer<typeof DiscoveryScanStateSchema>>;

export const DatastoreCandidateSchema = z.object({
  guid: z.string(),
  name: z.string(),
  suggested: z.boolean(),
});
export type DatastoreCandidate = Readonly<z.infer<typeof DatastoreCandidateSchema>>;

export const AppliedSelectionSchema = z.object({
  dispatched: COUNT,
  skipped: COUNT,
  failed: COUNT.optional(),
});
export type AppliedSelection = Readonly<z.infer<typeof AppliedSelectionSchema>>;
