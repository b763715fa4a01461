import { z } from "zod";
import { parseRecord } from "../../../../../shared/values.ts";

export const COMMIT_JOURNAL_SCHEMA_VERSION = "kestrune.commit-journal.v1";

/** The steps of a commit, in their order: each names what is safely on disk. */
export const CommitPhaseSchema = z.enum([
  "starting",
  "resources-written",
  "new-manifest-written",
  "predecessor-rewritten",
  "index-written",
]);
export type CommitPhase = z.infer<typeof CommitPhaseSchema>;

const CommitMarkerSchema = z.object({
  schemaVersion: z.literal(COMMIT_JOURNAL_SCHEMA_VERSION),
  importId: z.string().min(1),
  newEventSequence: z.number(),
  predecessorEventSequence: z.number().nullable(),
  /** Older events whose files the commit brings back. */
  resurrectSourceEventSequences: z.array(z.number()),
  phase: CommitPhaseSchema,
  startedAt: z.string(),
  /** Whether the new event got copies of older files or the files themselves, as it did without this field. */
  writeModel: z.enum(["copy-forward", "rename-forward"]).optional().catch(undefined),
});

/** Tells how far the commit of an event's files has come, so that a crash leaves nothing half done. */
export type CommitMarker = z.infer<typeof CommitMarkerSchema>;

export function parseCommitMarker(text: string): CommitMarker | undefined {
  return CommitMarkerSchema.safeParse(parseRecord(text)).data;
}
