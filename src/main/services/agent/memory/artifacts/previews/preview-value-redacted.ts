import { isRecord, type PlainRecord } from "../../../../../../../shared/values.ts";

const MAX_CHARACTERS = 200;
const MAX_DEPTH = 3;
const MAX_KEYS = 12;
const MAX_ITEMS = 5;

const SENSITIVE = /password|token|secret|authorization|credential|private|_meta|api[-_]?key/i;

/** As much of a value as fits beside a message, without what its names call a secret. */
export function previewValueRedacted(value: unknown, depth = 0): unknown {
  if (typeof value === "string") return truncatePreviewString(value);
  if (typeof value === "bigint") return String(value);
  if (Array.isArray(value)) return previewItems(value, depth);
  if (isRecord(value)) return previewObjectRedacted(value, depth);
  if (value === undefined || value === null || typeof value === "number" || typeof value === "boolean") {
    return value;
  }
  return `[${typeof value}]`;
}

export function previewArgsRedacted(value: unknown): PlainRecord {
  return isRecord(value) ? previewObjectRedacted(value, 0) : {};
}

export function isSensitiveKey(key: string): boolean {
  return SENSITIVE.test(key);
}

function previewItems(items: readonly unknown[], depth: number): unknown {
  if (depth >= MAX_DEPTH) return `array (${items.length} items)`;
  const shown = items.slice(0, MAX_ITEMS).map((item) => previewValueRedacted(item, depth + 1));
  const rest = items.length - shown.length;
  return rest > 0 ? [...shown, `[${rest} more items]`] : shown;
}

function previewObjectRedacted(record: PlainRecord, depth: number): PlainRecord {
  const entries = Object.entries(record);
  if (depth >= MAX_DEPTH) return { preview: `object (${entries.length} keys)` };
  const shown = entries
    .slice(0, MAX_KEYS)
    .map(([key, value]) => [
      key,
      isSensitiveKey(key) ? "[redacted]" : previewValueRedacted(value, depth + 1),
    ]);
  const rest = entries.length - shown.length;
  return { ...Object.fromEntries(shown), ...(rest > 0 && { __truncated: `${rest} more keys` }) };
}

function truncatePreviewString(text: string): string {
  return text.length <= MAX_CHARACTERS ? text : `${text.slice(0, MAX_CHARACTERS - 1)}...`;
}
