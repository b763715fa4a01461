import { sourceTimeOrEpoch } from "../../framework/source-time-or-epoch.ts";

/** A time that is missing or can't be read is the epoch: the time of the import would differ each time. */
export const exportTime = (text: string | null | undefined): Date => parseTime(text) ?? new Date(0);

export function parseTime(text: string | null | undefined): Date | undefined {
  const time = sourceTimeOrEpoch(new Date(text || Number.NaN));
  return time.getTime() === 0 ? undefined : time;
}
