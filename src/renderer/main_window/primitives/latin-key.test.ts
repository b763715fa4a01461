import { expect, it } from "vitest";
import { latinKey } from "./latin-key.ts";

it.each([
  ["ф", "KeyA", "A"],
  // Where letters have other places, the letter counts.
  ["a", "KeyQ", "a"],
  ["ö", "Semicolon", "ö"],
  ["ж", "Semicolon", "ж"],
  ["Enter", "Enter", "Enter"],
])("takes %s of the key %s for %s", (key, code, latin) => {
  expect(latinKey({ key, code })).toBe(latin);
});
