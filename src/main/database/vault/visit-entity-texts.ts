/*
 * Walks a nested value depth first and hands strings and finite numbers to `found` if the property
 * checks accept them. Object keys lengthen the path, array positions don't. The checks also get
 * the top-level properties, whatever the depth.
 */
import type { PlainRecord } from "../../../../shared/values.ts";
import { isSearchableNumberPath } from "./is-searchable-number-path.ts";
import { isSearchedProperty } from "./is-searched-property.ts";

/**
 * A value at depth 20 is still visited, one at 21 is not. Arrays count as a level too, and the
 * limit also ends cycles.
 */
const MAX_DEPTH = 20;

/** Names every text in a block's entity properties by which searches find it, with the keys that lead to it. */
export function visitEntityTexts(
  properties: unknown,
  found: (text: string, path: readonly string[]) => void,
): void {
  // Only the checks get the empty object: an array given as `properties` is still walked, with an
  // empty path.
  const all = isPlainObject(properties) ? properties : {};
  const visit = (value: unknown, path: readonly string[], depth: number): void => {
    if (depth > MAX_DEPTH) return;
    if (typeof value === "string") {
      // Calendars write the addresses of people as links.
      const text = value.trim().replace(/^mailto:/i, "");
      if (text && isSearchedProperty(text, path, all)) found(text, path);
    } else if (typeof value === "number") {
      const isSearched = isSearchableNumberPath(path) || isSearchedProperty(String(value), path, all);
      if (Number.isFinite(value) && isSearched) found(String(value), path);
    } else if (Array.isArray(value)) {
      // The elements share their array's path: `{ tags: ["a", "b"] }` offers both texts under
      // `["tags"]`.
      for (const element of value) visit(element, path, depth + 1);
    } else if (isPlainObject(value)) {
      for (const [key, entry] of Object.entries(value)) visit(entry, [...path, key], depth + 1);
    }
  };
  visit(properties, [], 0);
}

function isPlainObject(value: unknown): value is PlainRecord {
  if (typeof value !== "object" || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  // Dates, maps and other class instances fail this test, so nothing inside them is visited.
  return prototype === Object.prototype || prototype === null;
}
