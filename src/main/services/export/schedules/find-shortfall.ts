import { describeMissing } from "../../../../../shared/exports/describe-missing.ts";
import type { ExportCompleted } from "../../../../../shared/exports/export-events.ts";

/** What is missing of an export that has come to its end, for people. */
export function findShortfall(completion: object): string | undefined {
  const { statistics, problems } = completion as ExportCompleted;
  const missing = describeMissing(statistics);
  return missing && [missing, ...problems.slice(0, 1)].join(" ");
}

export const tellShortfall = (shortfall: string | undefined): string =>
  shortfall ? `The export is incomplete. ${shortfall}` : "Exported successfully";
