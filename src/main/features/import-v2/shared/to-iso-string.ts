import { isoTextOf } from "./iso-text-of.ts";

/** Numbers below are seconds since the epoch, others milliseconds. */
const FIRST_MILLISECONDS = 1e10;

/** The ISO text of a time in any of the forms in which sources give one; null when it tells none. */
export function toISOString(value: string | Date | number | null | undefined): string | null {
  if (!value) return null;
  const isSeconds = typeof value === "number" && value < FIRST_MILLISECONDS;
  const time = new Date(isSeconds ? value * 1000 : value).getTime();
  return Number.isNaN(time) ? null : isoTextOf(time);
}
