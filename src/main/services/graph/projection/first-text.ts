import type { PlainRecord } from "../../../../../shared/values.ts";

/** The first of these fields that holds a text. */
export function firstText(record: PlainRecord, ...names: readonly string[]): string | undefined {
  for (const name of names) {
    const value = record[name];
    if (typeof value === "string" && value !== "") return value;
  }
  return undefined;
}
