/*
 * Describes the requests and answers for pruning snapshots, making a rewind permanent and
 * verifying chains on demand. The types are inferred from the schemas, so a changed field changes
 * the check at run time and the type together. Requests extend the shared vault and datastore
 * schemas, and each execute request adds the optional opt-in to what its preview needs.
 */
import { z } from "zod";
import { OfVaultSchema } from "../datastore-requests.ts";
import { OfDatastoreGuidSchema } from "../inspection/inspection-records.ts";

/**
 * For counts and byte sizes alike: whole numbers from 0 upwards. A negative or fractional value
 * fails the parse.
 */
const Count = z.int().min(0);
/**
 * Null means that there is no such event to name, which 0 could not say unmistakably.
 */
const MaybeSequence = z.int().nullable();

const PreviewPruneCandidateSchema = z.object({ sequence: z.int(), reclaimBytes: Count });
const PreviewPruneRefusalSchema = z.object({ sequence: z.int(), reason: z.string() });
const PreviewPruneDatastoreSchema = z.object({
  guid: z.string(),
  name: z.string(),
  candidateCount: Count,
  refusalCount: Count,
  totalReclaimBytes: Count,
  candidates: z.array(PreviewPruneCandidateSchema),
  refusals: z.array(PreviewPruneRefusalSchema),
});

export const PreviewPruneRequestSchema = OfVaultSchema;
export const PreviewPruneResponseSchema = z.object({ datastores: z.array(PreviewPruneDatastoreSchema) });
export type PreviewPruneResponse = z.infer<typeof PreviewPruneResponseSchema>;

/**
 * Without datastoreGuids all datastores of the vault are meant, while an empty list selects none.
 * SnapshotPrunes takes a missing manifestOnlyOptIn as false.
 */
export const ExecutePruneRequestSchema = OfVaultSchema.extend({
  datastoreGuids: z.array(z.string()).optional(),
  manifestOnlyOptIn: z.boolean().optional(),
});
export type ExecutePruneRequest = z.infer<typeof ExecutePruneRequestSchema>;
const ExecutePruneDatastoreSchema = z.object({ guid: z.string(), prunedCount: Count, reclaimedBytes: Count });
/**
 * In the answers of SnapshotPrunes, success turns false only when the pass itself breaks off. A
 * datastore that fails alone raises errorCount, has no entry in perDatastore and leaves success
 * true.
 */
export const ExecutePruneResponseSchema = z.object({
  success: z.boolean(),
  prunedCount: Count,
  refusedCount: Count,
  reclaimedBytes: Count,
  errorCount: Count,
  /** Datastores that were passed over, at least in part, because others worked in the vault. */
  skippedCount: Count,
  perDatastore: z.array(ExecutePruneDatastoreSchema),
});
export type ExecutePruneResponse = z.infer<typeof ExecutePruneResponseSchema>;

/** Names the rewind that is to become permanent by its own event. */
export const PreviewTailPruneRequestSchema = OfDatastoreGuidSchema.extend({ rewindTipSequence: z.int() });
export type PreviewTailPruneRequest = z.infer<typeof PreviewTailPruneRequestSchema>;
const TailPruneEventPreviewSchema = z.object({
  sequence: z.int(),
  pruneSnapshot: z.boolean(),
  reclaimDataArchive: z.boolean(),
  snapshotBytes: Count,
  dataArchiveBytes: Count,
});
export const PreviewTailPruneResponseSchema = z.object({
  prunable: z.boolean(),
  refusal: z.string().nullable(),
  rewindTipSequence: MaybeSequence,
  targetSequence: MaybeSequence,
  sourceTipSequence: MaybeSequence,
  events: z.array(TailPruneEventPreviewSchema),
  totalReclaimBytes: Count,
  manifestOnly: z.boolean(),
  needsManifestOnlyOptIn: z.boolean(),
  manifestOnlyGatedBytes: Count,
});
export type PreviewTailPruneResponse = z.infer<typeof PreviewTailPruneResponseSchema>;

/**
 * Takes over the fields of the preview request, so the rewind that was previewed can be named in
 * the same way when it is executed.
 */
export const ExecuteTailPruneRequestSchema = PreviewTailPruneRequestSchema.extend({
  manifestOnlyOptIn: z.boolean().optional(),
});
export type ExecuteTailPruneRequest = z.infer<typeof ExecuteTailPruneRequestSchema>;
/**
 * A refusal does not exclude success: a prune turned away as "busy" answers with success true and
 * that reason. Callers have to look at both fields to know whether anything was done.
 */
export const ExecuteTailPruneResponseSchema = z.object({
  success: z.boolean(),
  refusal: z.string().nullable(),
  snapshotPrunedCount: Count,
  dataArchivePrunedCount: Count,
  skippedCount: Count,
  errorCount: Count,
  reclaimedBytes: Count,
});
export type ExecuteTailPruneResponse = z.infer<typeof ExecuteTailPruneResponseSchema>;

/**
 * The request has no fields, since the check is not limited to one vault or datastore by its
 * caller.
 */
export const VerifyChainsNowRequestSchema = z.object({});
export const VerifyChainsNowResponseSchema = z.object({
  success: z.boolean(),
  ran: z.boolean(),
  skippedBusy: z.boolean(),
  skippedShutdown: z.boolean(),
  datastoresScanned: Count,
  linksVerified: Count,
  linksFailed: Count,
});
export type VerifyChainsNowResponse = z.infer<typeof VerifyChainsNowResponseSchema>;
