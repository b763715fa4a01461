import { sourceTimeOrEpoch } from "../../framework/source-time-or-epoch.ts";

/** Times of the export are seconds. One that is missing is the epoch: the time of the import would differ each time. */
export function exportTime(seconds: number | null | undefined): Date {
  return sourceTimeOrEpoch(new Date((seconds || 0) * 1000));
}
