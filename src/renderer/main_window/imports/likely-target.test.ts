import { expect, it } from "vitest";
import { findNamedAlike } from "./likely-target.ts";

const SOURCES = [
  { name: "Notes May", sourceUri: "/home/ann/Notes May.zip", editedTime: new Date(3) },
  { name: "Diary", sourceUri: "C:\\Users\\Ann\\Export-1f2e.zip", editedTime: new Date(1) },
  { name: "Recipes", sourceUri: null, editedTime: new Date(4) },
];

it.each([
  ["notes June.zip", "Notes May"],
  ["Export-3c4d.zip", "Diary"],
  ["3c4d-1f2e.zip", "Diary"],
  ["Recipes", "Recipes"],
  ["2026.zip", "Recipes"],
])("offers to update the source that an export is called like: %s", (exportName, expected) => {
  expect(findNamedAlike(exportName, SOURCES)?.name).toBe(expected);
});
