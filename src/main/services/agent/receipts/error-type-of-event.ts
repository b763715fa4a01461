import type { PlainRecord } from "../../../../../shared/values.ts";

// Each kind of publisher has its own name for it.
const NAMES = ["error_type", "errorType", "kestrune.tool.error_type"];

/** The kind of error that an event tells of. Empty where it tells of none. */
export function errorTypeOfEvent(data: PlainRecord): string {
  const named = NAMES.map((name) => data[name]).find((value) => typeof value === "string");
  return (named as string | undefined) ?? "";
}
