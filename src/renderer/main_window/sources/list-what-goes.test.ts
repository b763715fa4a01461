/*
 * Checks the wording of `listWhatGoes` for none, one and several texts and packages, with both
 * pronouns.
 */
import { expect, it } from "vitest";
import { listWhatGoes } from "./list-what-goes.ts";

const FILES = ["the copies of imported files"];

// Zero counts leave no trace in the text. The last row also fixes that no comma stands before
// "and".
it.each([
  [0, 0, "it", "the copies of imported files"],
  [1, 0, "it", "the copies of imported files and 1 text derived from it"],
  [0, 1, "them", "the copies of imported files and 1 package for AI programs that holds them"],
  [
    3,
    2,
    "it",
    "the copies of imported files, 3 texts derived from it and 2 packages for AI programs that hold it",
  ],
] as const)(
  "names %i texts and %i packages that go with %s",
  (derivedTextCount, packageCount, pronoun, text) => {
    expect(listWhatGoes({ derivedTextCount, packageCount }, pronoun, FILES)).toBe(text);
  },
);
