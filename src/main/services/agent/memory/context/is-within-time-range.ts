import { passesTime } from "../../../data-grid/queries/time-condition.ts";
import type { ScopeTimeRange } from "../scope/scope-params.ts";

type Time = string | number | undefined;

/** Whether the time of a block that a scope goes by is in its range. One that is unknown isn't. */
export function isWithinTimeRange(
  times: { readonly ctime?: Time; readonly mtime?: Time },
  range: ScopeTimeRange | undefined,
): boolean {
  if (!range) return true;
  const { start = -Infinity, end = Infinity, field = "ctime" } = range;
  const time = new Date(times[field] ?? Number.NaN).getTime();
  return (
    passesTime(time, { field, operator: "gte", value: start }) &&
    passesTime(time, { field, operator: "lte", value: end })
  );
}
