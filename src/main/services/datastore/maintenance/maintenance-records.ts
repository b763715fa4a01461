/*
 * Describes with zod what the maintenance passes take and what they answer, and holds a ready
 * answer for each pass that had nothing to do. The types are inferred from the schemas, so a new
 * required field is added in one place, and the constants below don't compile until they have it
 * too.
 */
import { z } from "zod";
import { VerifyChainsNowResponseSchema } from "../retention/retention-records.ts";

/**
 * Takes 0 and whole numbers above it; -1, 1.5 and NaN are refused.
 */
const Count = z.int().min(0);

/** Says what started a pass. Everything else is up to the active vault. */
export const MaintenanceInputSchema = z.object({
  _triggeredBy: z.string().optional(),
  _taskId: z.string().optional(),
});
/**
 * Both fields are optional, so the empty input that the scheduled tasks send is valid.
 */
export type MaintenanceInput = z.infer<typeof MaintenanceInputSchema>;

export const ReconcileStorageOutputSchema = z.object({
  success: z.boolean(),
  reconciled: z.boolean(),
  cappedSurfaced: Count,
  orphanDirsDeleted: Count,
  staleOpsClosed: Count,
  augmentationJobsReaped: Count,
  orphanVectorDatastoresReclaimed: Count,
  orphanVectorsDeleted: Count,
  skippedOrphanReclamation: z.boolean(),
  skippedDestructiveJobsBusy: z.boolean(),
  skippedShutdown: z.boolean(),
  jobErrorCount: Count,
});
export type ReconcileStorageOutput = z.infer<typeof ReconcileStorageOutputSchema>;

/**
 * Each field is checked by itself. The schema would accept compacted beside a false ran, so it is
 * up to the pass to keep its flags consistent.
 */
export const CompactVectorsOutputSchema = z.object({
  success: z.boolean(),
  ran: z.boolean(),
  compacted: z.boolean(),
  belowThreshold: z.boolean(),
  skippedBusy: z.boolean(),
  skippedShutdown: z.boolean(),
  unsupported: z.boolean(),
  oldVersionsRemoved: Count,
  bytesRemoved: Count,
  fragmentsRemoved: Count,
  errorCount: Count,
});
export type CompactVectorsOutput = z.infer<typeof CompactVectorsOutputSchema>;

export const ReclaimSqliteOutputSchema = z.object({
  success: z.boolean(),
  ran: z.boolean(),
  reclaimed: z.boolean(),
  skippedBusy: z.boolean(),
  skippedShutdown: z.boolean(),
  errorCount: Count,
});
export type ReclaimSqliteOutput = z.infer<typeof ReclaimSqliteOutputSchema>;

/**
 * The reason is optional, so vacuumed can be false without one, as in the answer for nothing to
 * do. Whether the rebuild took place is told by vacuumed, not by a missing reason.
 */
export const OptimizeStorageOutputSchema = z.object({
  success: z.boolean(),
  vacuumed: z.boolean(),
  reason: z.enum(["unavailable", "insufficient-disk", "busy", "error"]).optional(),
  dbSizeBytesBefore: Count,
  dbSizeBytesAfter: Count,
  /** Below zero when others have written meanwhile. */
  reclaimedBytes: z.int(),
  requiredBytes: Count,
  availableBytes: Count,
});
export type OptimizeStorageOutput = z.infer<typeof OptimizeStorageOutputSchema>;

/**
 * The very schema of the retention records, so a change there changes the answer of this action as
 * well.
 */
export const VerifyDatastoreChainsOutputSchema = VerifyChainsNowResponseSchema;
export type VerifyDatastoreChainsOutput = z.infer<typeof VerifyDatastoreChainsOutputSchema>;

// What a pass answers that had nothing to do. It counts as a success: schedules would record a failure.

export const NOTHING_RECONCILED: ReconcileStorageOutput = {
  success: true,
  reconciled: false,
  cappedSurfaced: 0,
  orphanDirsDeleted: 0,
  staleOpsClosed: 0,
  augmentationJobsReaped: 0,
  orphanVectorDatastoresReclaimed: 0,
  orphanVectorsDeleted: 0,
  skippedOrphanReclamation: false,
  skippedDestructiveJobsBusy: false,
  skippedShutdown: false,
  jobErrorCount: 0,
};

/**
 * One object for the whole module, and not frozen. Copy it before changing a field, or the change
 * shows up in later answers.
 */
export const NOTHING_COMPACTED: CompactVectorsOutput = {
  success: true,
  ran: false,
  compacted: false,
  belowThreshold: false,
  skippedBusy: false,
  skippedShutdown: false,
  unsupported: false,
  oldVersionsRemoved: 0,
  bytesRemoved: 0,
  fragmentsRemoved: 0,
  errorCount: 0,
};

export const NOTHING_RECLAIMED: ReclaimSqliteOutput = {
  success: true,
  ran: false,
  reclaimed: false,
  skippedBusy: false,
  skippedShutdown: false,
  errorCount: 0,
};

export const NOTHING_OPTIMIZED: OptimizeStorageOutput = {
  success: true,
  vacuumed: false,
  dbSizeBytesBefore: 0,
  dbSizeBytesAfter: 0,
  reclaimedBytes: 0,
  requiredBytes: 0,
  availableBytes: 0,
};

/**
 * No failed links here doesn't mean that the chains are sound: ran is false and nothing was
 * scanned.
 */
export const NOTHING_VERIFIED: VerifyDatastoreChainsOutput = {
  success: true,
  ran: false,
  skippedBusy: false,
  skippedShutdown: false,
  datastoresScanned: 0,
  linksVerified: 0,
  linksFailed: 0,
};
