import { isRecord, type PlainRecord } from "../../../../../../../shared/values.ts";

const MAX_KEYS = 12;

/** The names of a record's members with their types and sizes. No value is among them. */
export function summarizeRecordFields(value: unknown): PlainRecord {
  if (!isRecord(value)) return {};
  const fields = Object.entries(value)
    .slice(0, MAX_KEYS)
    .map(([key, member]) => [key, summarizeValueType(member)] as const)
    .filter(([, summary]) => summary !== undefined);
  return Object.fromEntries(fields);
}

/** The same of any value, in words. */
export function describeValueShape(value: unknown): string {
  if (value === undefined || value === null) return "";
  if (typeof value === "string") return `string (${value.length} chars)`;
  if (Array.isArray(value)) return `array (${value.length} items)`;
  if (!isRecord(value)) return typeof value;
  const keys = Object.keys(value).slice(0, MAX_KEYS);
  return keys.length > 0 ? `object (${keys.join(", ")})` : "object";
}

function summarizeValueType(value: unknown): PlainRecord | null | undefined {
  if (value === null) return null;
  if (typeof value === "string") return { type: "string", length: value.length };
  if (typeof value === "number" || typeof value === "boolean") return { type: typeof value };
  if (Array.isArray(value)) return { type: "array", length: value.length };
  return isRecord(value) ? { type: "object", keys: Object.keys(value).slice(0, MAX_KEYS) } : undefined;
}
