import type { UiFilter, UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { UiResource } from "../../../../../shared/data-grid/ui-resource.ts";

type Test = (stored: unknown, value: unknown) => boolean;

const collator = new Intl.Collator();

const TESTS = new Map<string, Test>([
  ["eq", (stored, value) => stored === value],
  ["neq", (stored, value) => stored !== value],
  ["gt", (stored, value) => typeof stored === "number" && stored > (value as number)],
  ["gte", (stored, value) => typeof stored === "number" && stored >= (value as number)],
  ["lt", (stored, value) => typeof stored === "number" && stored < (value as number)],
  ["lte", (stored, value) => typeof stored === "number" && stored <= (value as number)],
  ["contains", onTexts((stored, value) => stored.includes(value))],
  ["startsWith", onTexts((stored, value) => stored.startsWith(value))],
  ["endsWith", onTexts((stored, value) => stored.endsWith(value))],
  ["in", (stored, value) => Array.isArray(value) && value.includes(stored)],
  ["nin", (stored, value) => Array.isArray(value) && !value.includes(stored)],
  ["isNull", isMissing],
  ["isNotNull", (stored) => !isMissing(stored)],
  [
    "between",
    (stored, value) =>
      typeof stored === "number" && Array.isArray(value) && value[0] <= stored && stored <= value[1],
  ],
]);

/** An operator that doesn't exist says nothing. */
export function passesFilter(resource: UiResource, { field, operator, value }: UiFilter): boolean {
  return TESTS.get(operator)?.(fieldOf(resource, field), value) ?? true;
}

/** Folders come first in every order. */
export function sortResources(resources: readonly UiResource[], sorts: readonly UiSort[]): UiResource[] {
  const inForce: readonly UiSort[] = sorts.length > 0 ? sorts : [{ field: "originalName", direction: "asc" }];
  return resources.toSorted((one, other) => {
    if (one.isDirectory !== other.isDirectory) return one.isDirectory ? -1 : 1;
    for (const { field, direction } of inForce) {
      const difference = compareValues(fieldOf(one, field), fieldOf(other, field));
      if (difference !== 0) return direction === "asc" ? difference : -difference;
    }
    return 0;
  });
}

function compareValues(one: unknown, other: unknown): number {
  if (typeof one === "string" && typeof other === "string") return collator.compare(one, other);
  const isComparable = typeof one === typeof other && ["number", "boolean"].includes(typeof one);
  return isComparable ? Number(one) - Number(other) : 0;
}

function fieldOf(resource: UiResource, field: string): unknown {
  return Object.hasOwn(resource, field) ? resource[field as keyof UiResource] : undefined;
}

function isMissing(stored: unknown): boolean {
  return stored === undefined || stored === null || stored === "";
}

function onTexts(test: (stored: string, value: string) => boolean): Test {
  return (stored, value) =>
    typeof stored === "string" && test(stored.toLowerCase(), String(value).toLowerCase());
}
