import { z } from "zod";

const Count = z.int().min(0);

/** An attachment that was missing in the last event and came back from an older one. */
export const ResourceDiffResurrectSourceSchema = z.object({
  hashFilename: z.string(),
  sourceEventSequence: Count,
});

/** What became of an earlier import that had been interrupted while it stored its attachments. */
export const ResourceDiffReconciliationReplayedSchema = z.object({
  importId: z.string(),
  phaseAtCrash: z.string(),
  outcome: z.string(),
});

/** What an import did to the attachments of its datastore. Both parts of the lost ones are always told. */
export const ResourceDiffSchema = z
  .object({
    addedCount: Count,
    unchangedCount: Count,
    resurrectCount: Count,
    repairedCount: Count,
    lostCount: Count,
    lostLogicalCount: Count.optional(),
    lostRebytesReplacedCount: Count.optional(),
    bytesWrittenFresh: Count,
    bytesCopiedForward: Count,
    /** Older reports have these two. */
    bytesRenamedForward: Count.optional(),
    renameFallbacksToCopy: Count.optional(),
    previousEventSequence: Count.nullable(),
    indexSize: Count,
    indexBytes: Count,
    indexRebuiltOnOpen: z.boolean(),
    resurrectSources: z.array(ResourceDiffResurrectSourceSchema),
    reconciliationReplayed: ResourceDiffReconciliationReplayedSchema.nullable(),
  })
  .transform((diff, context) => {
    const { lostCount } = diff;
    const lostLogicalCount = diff.lostLogicalCount ?? lostCount - (diff.lostRebytesReplacedCount ?? 0);
    const lostRebytesReplacedCount = diff.lostRebytesReplacedCount ?? lostCount - lostLogicalCount;
    const isConsistent = lostLogicalCount + lostRebytesReplacedCount === lostCount;
    if (!isConsistent || lostLogicalCount < 0 || lostRebytesReplacedCount < 0) {
      const message = "lostLogicalCount + lostRebytesReplacedCount must equal lostCount";
      context.addIssue({ code: "custom", message, path: ["lostLogicalCount"] });
      return z.NEVER;
    }
    return { ...diff, lostLogicalCount, lostRebytesReplacedCount };
  });
export type ResourceDiffReport = z.infer<typeof ResourceDiffSchema>;
