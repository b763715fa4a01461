import { isSearchableNumberPath } from "./is-searchable-number-path.ts";

const MAX_DEPTH = 20;

/** The distinct texts of a block's entity properties, one in each line, as the full-text index searches them. */
export function flattenEntityProperties(properties: unknown): string {
  const lines = new Set<string>();
  const add = (text: string) => {
    const line = text.trim();
    if (line) lines.add(line);
  };
  const visit = (value: unknown, path: readonly string[], depth: number): void => {
    if (depth > MAX_DEPTH) return;
    if (typeof value === "string") add(value);
    else if (typeof value === "number") {
      if (Number.isFinite(value) && isSearchableNumberPath(path)) add(String(value));
    } else if (value instanceof Date) {
      if (!Number.isNaN(value.getTime())) add(value.toISOString());
    } else if (Array.isArray(value)) {
      for (const element of value) visit(element, path, depth + 1);
    } else if (isPlainObject(value)) {
      for (const [key, entry] of Object.entries(value)) visit(entry, [...path, key], depth + 1);
    }
  };
  visit(properties, [], 0);
  return [...lines].join("\n");
}

function isPlainObject(value: unknown): value is Record<string, unknown> {
  if (typeof value !== "object" || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}
