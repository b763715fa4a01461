/*
 * Defines what a commit marker holds and checks it when it is read back from text. Smaller schemas
 * for the event row, the resources, the block hashes and the derived data are put together into
 * one, and the types are inferred from the schemas, so the two can't drift apart. Text that
 * doesn't fit gives null, which the caller has to handle.
 */
import { z } from "zod";
import { parseRecord } from "../../../../../shared/values.ts";
import type { RewindEventRow } from "../../../database/vault/events/event-rows.ts";
import { SIDECAR_PATH } from "./rewind-sidecar.ts";

/**
 * Compared literally: with another value here, markers already on disk would no longer parse.
 */
export const REWIND_JOURNAL_SCHEMA_VERSION = "kestrune.rewind-journal.v1";

/** The steps of a rewind, in their order: each names what is safely done. */
export const RewindCommitPhaseSchema = z.enum([
  "block-mutation-pending",
  "blocks-mutated",
  "event-recorded",
  "vectors-cleared",
]);
export type RewindCommitPhase = z.infer<typeof RewindCommitPhaseSchema>;

const Count = z.number();
/**
 * Event numbers are whole and begin at 1, so 0 is refused; `Count` does not ask for this.
 */
const Sequence = z.int().min(1);

/**
 * `satisfies` holds the schema against the vault's row type: a required column added there without
 * a field here fails to compile. `eventId` is left out, and the marker carries `eventGuid` beside
 * this data.
 */
const RewindEventDataSchema = z.object({
  datastoreId: z.number().nullable(),
  datastoreGuid: z.string(),
  addedBlocks: Count,
  addedRootBlocks: Count,
  wordCount: Count,
  characterCount: Count,
  unchangedBlocks: Count,
  changedBlocks: Count,
  deletedBlocks: Count,
  unchangedRootBlocks: Count,
  changedRootBlocks: Count,
  deletedRootBlocks: Count,
  targetSequence: Count,
  sourceTipSequence: Count,
  reconstructedBlockCount: Count.nullable(),
  reconstructedResourceCount: Count.nullable(),
  eventSequence: Count.nullable(),
  noPackage: z.union([z.literal(0), z.literal(1)]),
  eventPackagePath: z.string().nullable(),
  metadata: z.string().nullish(),
}) satisfies z.ZodType<Omit<RewindEventRow, "eventId">>;
/** What the vault's history tells of a rewind. */
export type RewindEventData = z.infer<typeof RewindEventDataSchema>;

const ResourceRefSchema = z.object({ filename: z.string(), sha256: z.string(), ext: z.string() });
export type RewindResourceRef = z.infer<typeof ResourceRefSchema>;

const PredecessorEntrySchema = z.object({
  originalName: z.string().optional(),
  resourceType: z.string().optional(),
  mimeType: z.string().optional(),
  sizeBytes: z.number().optional(),
  referencedBy: z.string().optional(),
  sha256: z.string().optional(),
});
export type PredecessorEntry = z.infer<typeof PredecessorEntrySchema>;

const ResourceManifestPlanSchema = z.object({
  reconstructedResourceCount: Count,
  resolvable: z.array(ResourceRefSchema),
  predecessorEntries: z.array(z.object({ filename: z.string(), entry: PredecessorEntrySchema })),
});
export type ResourceManifestPlan = z.infer<typeof ResourceManifestPlanSchema>;

/**
 * A block that the rewind brings back has null as `tip` and a hash as `stateN`; for one that it
 * removes it is the other way round.
 */
const ContentWitnessSchema = z.object({
  sourceUid: z.string(),
  tip: z.string().nullable(),
  stateN: z.string().nullable(),
});
/** The hashes of one block before and after the rewind; null where there is no such block. */
export type ContentWitness = z.infer<typeof ContentWitnessSchema>;

/**
 * `stateNBlockCount` also serves as the block count of the package when the event data has none.
 */
const PreMutationFingerprintSchema = z.object({
  tipBlockCount: Count,
  stateNBlockCount: Count,
  contentWitnesses: z.array(ContentWitnessSchema),
});
export type PreMutationFingerprint = z.infer<typeof PreMutationFingerprintSchema>;

/**
 * The defaults let a marker without these three fields parse, as one with no additions, no
 * modifications and no graph work. A sidecar path that doesn't match the pattern makes the whole
 * marker invalid.
 */
const DerivedStateClearPlanSchema = z.object({
  vaultId: z.string(),
  removedBlockCount: Count,
  reaugmentTempDbPath: z.string().regex(SIDECAR_PATH),
  reaugmentImportId: z.string().optional(),
  blocksAdded: Count.default(0),
  blocksModified: Count.default(0),
  graphScheduled: z.boolean().default(false),
});
/** Which vectors, tags and other derived data have to follow the blocks. */
export type DerivedStateClearPlan = z.infer<typeof DerivedStateClearPlanSchema>;

/**
 * `derivedStateClearPlan` may be null but not absent. One bad field, however deep, refuses the
 * marker as a whole.
 */
const RewindCommitMarkerSchema = z.object({
  schemaVersion: z.literal(REWIND_JOURNAL_SCHEMA_VERSION),
  importId: z.string().min(1),
  datastoreGuid: z.string().min(1),
  targetSequence: Sequence,
  sourceTipSequence: Sequence,
  newEventSequence: Sequence,
  eventGuid: z.string().min(1),
  phase: RewindCommitPhaseSchema,
  startedAt: z.string(),
  eventData: RewindEventDataSchema,
  resourceManifestPlan: ResourceManifestPlanSchema,
  preMutationFingerprint: PreMutationFingerprintSchema,
  derivedStateClearPlan: DerivedStateClearPlanSchema.nullable(),
});

/** Tells how far a rewind has come and all that its end needs, so that a crash leaves nothing half done. */
export type RewindCommitMarker = z.infer<typeof RewindCommitMarkerSchema>;

export function parseRewindCommitMarker(text: string): RewindCommitMarker | null {
  // A failed check leaves `data` undefined, which becomes null here. Keys that the schema doesn't
  // know are dropped, so they are lost when a marker is advanced and written again.
  return RewindCommitMarkerSchema.safeParse(parseRecord(text)).data ?? null;
}
