import { isRecord } from "../../../../../../shared/values.ts";

/** The text of a property, whose line in the calendar may have had parameters. */
export function normalizeIcsText(value: unknown, fallback = ""): string {
  if (value instanceof Date) return Number.isNaN(value.getTime()) ? fallback : value.toISOString();
  if (Array.isArray(value)) {
    const texts = value.map((item) => normalizeIcsText(item)).filter(Boolean);
    return texts.join(", ") || fallback;
  }
  if (isRecord(value)) return normalizeIcsText(value.val, fallback);
  return value == null ? fallback : String(value) || fallback;
}

export const normalizeOptionalIcsText = (value: unknown): string | undefined =>
  normalizeIcsText(value) || undefined;
