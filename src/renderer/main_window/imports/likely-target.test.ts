/*
 * Checks two guesses about the source an export belongs to. findNamedAlike always offers one by
 * likeness of name, while findLikelyTarget answers null for a new source or undefined where a
 * person has to decide.
 */
import { expect, it } from "vitest";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { findImporter } from "./importers.ts";
import { findLikelyTarget, findNamedAlike } from "./likely-target.ts";
import type { FoundExport } from "./recognise-export.ts";

const SOURCES = [
  { name: "Notes May", sourceUri: "/home/ann/Notes 5.zip", editedTime: new Date(3) },
  { name: "Diary", sourceUri: "C:\\Users\\Ann\\Export-1f2e.zip", editedTime: new Date(1) },
  { name: "Recipes", sourceUri: null, editedTime: new Date(4) },
];

// Names are compared from both ends, so "3c4d-1f2e.zip" finds Diary by the "-1f2e" that ends its
// path. "2026" shares nothing with any of them, and the tie goes to Recipes, which was edited
// last.
it.each([
  ["notes June.zip", "Notes May"],
  ["Export-3c4d.zip", "Diary"],
  ["3c4d-1f2e.zip", "Diary"],
  ["Recipes", "Recipes"],
  ["2026.zip", "Recipes"],
])("offers to update the source that an export is called like: %s", (exportName, expected) => {
  expect(findNamedAlike(exportName, SOURCES)?.name).toBe(expected);
});

it.each([
  ["Notes 2026", undefined],
  ["Export-3c4d", undefined],
  ["Letters", null],
  ["2026", null],
])("makes a new source of a folder unless it can be the next state of one: %s", (name, expected) => {
  const found = { name, path: `/home/ann/${name}`, isDirectory: true } as FoundExport;
  // Each needs a GUID: the export has no owner, so a source without one would match it as
  // undefined equals undefined, before names are compared.
  const sources = SOURCES.map((source) => ({ ...source, guid: source.name }) as UiDatastore);
  expect(findLikelyTarget(found, findImporter("markdown")!, sources)).toBe(expected);
});
