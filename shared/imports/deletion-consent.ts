import { z } from "zod";

/** What only a person can add to the request for an update, in the window. */
export const DeletionConsentSchema = z.object({
  /** It may take out so many texts, even if they are most of what the datastore holds. */
  confirmedDeletions: z.int().positive().optional(),
  /** What is chosen is all that the datastore should hold: what it lacks is taken out. */
  takesOutMissing: z.boolean().optional(),
});
export type DeletionConsent = Readonly<z.infer<typeof DeletionConsentSchema>>;

export const RemovedEntriesSchema = z.object({
  removed: z.int(),
  /** How many the datastore holds. */
  total: z.int(),
});
/** What people are asked about before a large removal. */
export type RemovedEntries = Readonly<z.infer<typeof RemovedEntriesSchema>>;

/** What an update would have taken out that was refused for it. */
export const PlannedDeletionSchema = z.object({
  plannedDeletions: z.int(),
  /** How many texts the datastore holds. */
  previousCount: z.int(),
  entries: RemovedEntriesSchema.optional(),
});
export type PlannedDeletion = Readonly<z.infer<typeof PlannedDeletionSchema>>;
