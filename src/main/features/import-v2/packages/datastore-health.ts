import { z } from "zod";

export const DATASTORE_HEALTH_SCHEMA_VERSION = "kestrune.datastore-health.v1";

const Count = z.int().min(0);

/** In what state the folder of a datastore is. The order of the fields is that in the file. */
export const DatastoreHealthSchema = z.object({
  schemaVersion: z.literal(DATASTORE_HEALTH_SCHEMA_VERSION),
  datastoreGuid: z.string(),
  generatedAt: z.string(),
  pendingCompactionCount: Count,
  /** Whether the last commit found the index of attachments as it should be. */
  indexIntegrity: z.enum(["ok", "rebuilt", "unknown"]),
  lastReconcile: z
    .object({ completedAt: z.string(), markersProcessed: Count, rolledBack: Count, rolledForward: Count })
    .nullable(),
  invariantSummary: z
    .object({
      level: z.enum(["smoke", "standard", "deep"]),
      ranAt: z.string(),
      passed: z.boolean(),
      violationCount: Count,
    })
    .nullable(),
  lastCommittedEventSequence: Count.nullable(),
  /** Rewinds whose embeddings and graph could not be derived again, and are out of date. */
  derivedStateAbandoned: z.object({ detectedAt: z.string(), rewindEventSequences: z.array(Count) }).nullish(),
});
export type DatastoreHealth = z.infer<typeof DatastoreHealthSchema>;
