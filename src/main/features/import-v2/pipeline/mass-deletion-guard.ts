/*
 * Judges from two counts alone whether an update may delete what it plans to, and words the
 * refusal. It changes nothing and doesn't throw, so acting on the verdict is up to the caller.
 */
import type { PlannedDeletion } from "../../../../../shared/imports/deletion-consent.ts";

export const MASS_DELETION_ABSOLUTE_THRESHOLD = 50;
/** Of the blocks that the datastore had. */
export const MASS_DELETION_FRACTION_THRESHOLD = 0.5;

export type MassDeletionVerdict =
  { readonly blocked: false } | { readonly blocked: true; readonly reason: string };

/** Stops an update that would delete much of a datastore: its source was more likely misread than emptied. */
export function evaluateMassDeletionGuard({
  plannedDeletions,
  previousCount,
}: PlannedDeletion): MassDeletionVerdict {
  // Both thresholds must be reached to block. 49 of 49 passes as few, 60 of 200 passes because 60
  // < 100, but 100 of 200 is blocked because 100 < 100 fails.
  const isFew = plannedDeletions < MASS_DELETION_ABSOLUTE_THRESHOLD;
  if (isFew || plannedDeletions < MASS_DELETION_FRACTION_THRESHOLD * previousCount) return { blocked: false };
  // With no previous blocks, 50 planned deletions still get here, as 50 < 0 fails, and the
  // division would give Infinity.
  const percent = previousCount === 0 ? 100 : Math.round((plannedDeletions / previousCount) * 100);
  return {
    blocked: true,
    reason:
      `Update-mode import plans to delete ${plannedDeletions} of ${previousCount} existing blocks (~${percent}%),` +
      ` exceeding the mass-deletion guard thresholds (>=${MASS_DELETION_ABSOLUTE_THRESHOLD} deletions and` +
      ` >=${MASS_DELETION_FRACTION_THRESHOLD * 100}% of previous state). This pattern matches a silently-empty` +
      " source read (schema drift or parse failure), not a normal update. Refusing to persist. If this deletion is" +
      " intentional, re-import the source into a new datastore.",
  };
}
