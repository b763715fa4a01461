import { z } from "zod";
import { DatastoreHealthSchema } from "../../../features/import-v2/packages/datastore-health.ts";
import { OfVaultSchema } from "../datastore-requests.ts";

const Count = z.int().min(0);
const MaybeInt = z.int().nullable();

export const OfDatastoreGuidSchema = OfVaultSchema.extend({ datastoreGuid: z.string().min(1) });
export type OfDatastoreGuid = z.infer<typeof OfDatastoreGuidSchema>;

const notFound = <const Reasons extends readonly [string, ...string[]]>(...reasons: Reasons) =>
  z.object({ found: z.literal(false), reason: z.enum(reasons) });

export const HealthAnswerSchema = z.discriminatedUnion("found", [
  z.object({ found: z.literal(true), health: DatastoreHealthSchema }),
  notFound("datastore-not-found", "sidecar-missing", "sidecar-corrupt", "schema-version-mismatch"),
]);
export type HealthAnswer = z.infer<typeof HealthAnswerSchema>;

export const EventsRequestSchema = OfDatastoreGuidSchema.extend({
  sinceIsoTimestamp: z.iso
    .datetime({ offset: true })
    .optional()
    .describe("Leaves out events at or before it"),
  limit: z.int().min(1).max(1000).default(200).describe("The newest come first"),
});
export type EventsRequest = z.infer<typeof EventsRequestSchema>;

export const EventsAnswerSchema = z.discriminatedUnion("found", [
  z.object({
    found: z.literal(true),
    events: z.array(
      z.object({
        type: z.string(),
        ts: z.string(),
        schemaVersion: z.string(),
        payload: z.record(z.string(), z.unknown()),
      }),
    ),
    totalReturned: Count,
    truncated: z.boolean().describe("Whether there may be older ones"),
  }),
  notFound("datastore-not-found", "trace-unreadable"),
]);
export type EventsAnswer = z.infer<typeof EventsAnswerSchema>;

export const DiffPageRequestSchema = OfDatastoreGuidSchema.extend({
  eventSequence: z.int().min(1),
  pageOffset: Count.default(0),
  pageSize: z.int().min(1).max(1000).default(200),
});
export type DiffPageRequest = z.infer<typeof DiffPageRequestSchema>;

const DiffRowSchema = z.object({
  sourceUid: z.string(),
  content: z.string(),
  ctime: z.string(),
  mtime: z.string(),
  container: z.string(),
  sequence: z.string(),
  structureType: z.string(),
  additionalDates: z.string(),
  metadata: z.string(),
  diff_type: z.string().optional(),
  changes: z.string().optional(),
});

export const DiffPageAnswerSchema = z.discriminatedUnion("found", [
  z.object({
    found: z.literal(true),
    /** The datastore's first event has no predecessor: all of its blocks are shown. */
    isInitialFallback: z.boolean(),
    rows: z.array(DiffRowSchema),
    hasMore: z.boolean(),
    nextPageOffset: Count,
  }),
  notFound("event-not-found", "csv-missing", "file-too-large", "datastore-not-found"),
]);
export type DiffPageAnswer = z.infer<typeof DiffPageAnswerSchema>;

export const EventMetadataRequestSchema = OfDatastoreGuidSchema.extend({
  eventId: z.int(),
  eventSequence: MaybeInt.describe("null for an event without a package"),
});
export type EventMetadataRequest = z.infer<typeof EventMetadataRequestSchema>;

export const EventMetadataAnswerSchema = z.discriminatedUnion("found", [
  z.object({
    found: z.literal(true),
    eventSequence: MaybeInt,
    previousSequence: MaybeInt,
    packageSizeBytes: Count.nullable(),
    sourceSizeBytes: Count.nullable(),
    counts: z.object({
      labeledDeleted: MaybeInt,
      labeledAdded: MaybeInt,
      labeledModified: MaybeInt,
      actualBlocksDeleted: MaybeInt,
      cascadeDeletedBlocks: MaybeInt,
      cascadeInclusive: z.boolean(),
    }),
  }),
  notFound("datastore-not-found", "event-not-found", "no-package", "metadata-missing", "metadata-corrupt"),
]);
export type EventMetadataAnswer = z.infer<typeof EventMetadataAnswerSchema>;

export const HistoryRequestSchema = OfDatastoreGuidSchema.extend({
  limit: z.int().min(1).max(100).default(50),
  cursor: z.string().optional().describe("From the previous page"),
});
export type HistoryRequest = z.infer<typeof HistoryRequestSchema>;

export const HistoryAnswerSchema = z.object({
  rows: z.array(
    z.object({
      eventId: z.int(),
      eventGuid: z.string(),
      eventType: z.enum(["import", "update", "delete", "reparse", "rewind"]),
      ctime: z.int(),
      eventSequence: MaybeInt,
      hasPackage: z.boolean(),
      eventPackagePath: z.string().nullable(),
      addedBlocks: z.int(),
      changedBlocks: z.int(),
      deletedBlocks: z.int(),
      reparsedBlocks: z.int(),
      grade: z.string().nullable(),
      durationMs: MaybeInt,
      operationStatus: z.string().nullable(),
      verdict: z.enum(["v2-invertibility", "legacy-consistency"]).nullable(),
      verified: z.boolean(),
      previousSequence: MaybeInt,
      reconstructible: z.boolean(),
      retentionTier: z.enum(["live", "reconstructible", "legacy", "pruned"]),
      archivePolicy: z.enum(["full", "manifest-only"]),
    }),
  ),
  hasMore: z.boolean(),
  nextCursor: z.string().optional(),
});
export type HistoryAnswer = z.infer<typeof HistoryAnswerSchema>;

const ChangedBlocksSchema = z.object({
  addedBlocks: z.int(),
  changedBlocks: z.int(),
  deletedBlocks: z.int(),
});

export const HistoryStatsAnswerSchema = z.object({
  series: z.array(ChangedBlocksSchema.extend({ eventSequence: MaybeInt })),
  latest: z.object({
    totalBlocks: z.int(),
    rootBlocks: z.int(),
    wordCount: z.int(),
    characterCount: z.int(),
  }),
  cumulative: ChangedBlocksSchema,
});
export type HistoryStatsAnswer = z.infer<typeof HistoryStatsAnswerSchema>;

export const ReclaimReportAnswerSchema = z.object({
  links: z.array(
    z.object({
      sequence: z.int(),
      status: z.enum(["prunable", "kept", "pruned"]),
      reclaimBytes: Count,
      refusalReason: z.string().optional(),
    }),
  ),
  prunableCount: Count,
  totalReclaimBytes: Count,
  keptCount: Count,
  prunedCount: Count,
  reclaimedBytesToDate: Count,
});
export type ReclaimReportAnswer = z.infer<typeof ReclaimReportAnswerSchema>;
