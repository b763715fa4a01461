/*
 * Turns log attributes into values that structuredClone accepts. toCloneSafe settles primitives,
 * errors and cloneable objects itself and leaves the rest to convert, which calls it again for the
 * members. A cloneable object is returned as it is, not copied, so it still shares its state with
 * the caller.
 */
import { inspectValue } from "./inspect-value.ts";
import { circularMarker } from "./json-text.ts";
import { isErrorLike, serializeError } from "./serialize-error.ts";

/** Makes every attribute fit for a message to another thread. */
export function sanitizeAttributes(attributes: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(Object.entries(attributes).map(([name, value]) => [name, toCloneSafe(value)]));
}

export function toCloneSafe(value: unknown, visiting: ReadonlySet<object> = new Set()): unknown {
  if (typeof value === "bigint" || typeof value === "symbol") return value.toString();
  if (typeof value === "function") return `[Function ${value.name || "anonymous"}]`;
  if (typeof value !== "object" || value === null) return value;
  try {
    // Comes before the clone test: a native error would pass that, but its clone loses added
    // fields such as code.
    if (isErrorLike(value)) return serializeError(value);
    if (isCloneable(value)) return value;
    if (visiting.has(value)) return circularMarker(value);
    // The set is copied for each level and so holds only ancestors. An object that two siblings
    // share is converted twice, not marked circular.
    return convert(value, new Set(visiting).add(value));
  } catch {
    return inspectValue(value);
  }
}

function convert(value: object, visiting: ReadonlySet<object>): unknown {
  const visit = (member: unknown) => toCloneSafe(member, visiting);
  if (Array.isArray(value)) return value.map(visit);
  if (value instanceof Set) return [...value].map(visit);
  if (value instanceof Map) {
    // The keys 1 and "1" become the same name, and the later entry wins.
    return Object.fromEntries([...value].map(([key, member]) => [String(visit(key)), visit(member)]));
  }
  const record = Object.fromEntries(Object.entries(value).map(([name, member]) => [name, visit(member)]));
  return isCloneable(record) ? record : inspectValue(value);
}

function isCloneable(value: object): boolean {
  try {
    structuredClone(value);
    return true;
  } catch {
    return false;
  }
}
