import { circularMarker } from "../../../../shared/logging/json-text.ts";
import { serializeError } from "../../../../shared/logging/serialize-error.ts";

const MAX_STRING_CHARS = 200;
const MAX_DEPTH = 10;
const ENCODED_PREVIEW_CHARS = 50;

/** Shortens a value for a plain log line, down to a bounded depth. */
export function truncateLogValue(value: unknown, maxLength = MAX_STRING_CHARS, depth = MAX_DEPTH): unknown {
  if (depth <= 0) return "[max depth exceeded]";
  return truncate(value, maxLength, (member) => truncateLogValue(member, maxLength, depth - 1));
}

/** Shortens a value for a console line at whatever depth its strings are. */
export function truncateConsoleValue(value: unknown, maxLength = MAX_STRING_CHARS): unknown {
  const ancestors: object[] = [];
  const visit = (member: unknown): unknown => {
    if (typeof member !== "object" || member === null) return truncate(member, maxLength, visit);
    if (ancestors.includes(member)) return circularMarker(member);
    ancestors.push(member);
    const shortened = truncate(member, maxLength, visit);
    ancestors.pop();
    return shortened;
  };
  return visit(value);
}

function truncate(value: unknown, maxLength: number, visit: (member: unknown) => unknown): unknown {
  if (typeof value === "string") return truncateString(value, maxLength);
  if (typeof value !== "object" || value === null) return value;
  if (Array.isArray(value)) return value.map(visit);
  const fields = value instanceof Error ? serializeError(value) : value;
  // Dates, loggers and their like know best how they want to be written.
  if ("toJSON" in fields && typeof fields.toJSON === "function") return visit(fields.toJSON());
  return Object.fromEntries(Object.entries(fields).map(([name, member]) => [name, visit(member)]));
}

function truncateString(text: string, maxLength: number): string {
  if (isEncodedData(text)) {
    return `${text.slice(0, ENCODED_PREVIEW_CHARS)}... [base64 data, ${text.length} chars]`;
  }
  if (text.length <= maxLength) return text;
  return `${text.slice(0, maxLength)}... [truncated ${text.length - maxLength} chars]`;
}

function isEncodedData(text: string): boolean {
  return text.startsWith("data:") || text.startsWith("/9j/") || /^[A-Za-z0-9+/]{100}/.test(text);
}
