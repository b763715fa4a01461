/*
 * Checks what findMatches marks in a text and how spellAsIn rewrites a search. Each table case
 * runs against one fixed text, so a row differs only in its search and the expected result.
 */
import { expect, it } from "vitest";
import { findMatches, spellAsIn } from "./find-matches.ts";

it.each([
  ["words in any order", "dough sour", ["Sour", "dough"]],
  ["a phrase over a line break", '"sour dough"', ["Sour\ndough"]],
  ["the beginning of a word", "ris*", ["ris"]],
  ["no operators and nothing unwanted", "Sour AND rises NOT dough", ["Sour", "rises"]],
  ["signs that mean something in patterns", "(1+1)", []],
  ["short words only where they stand alone", 'is "es" ri h', []],
  ["nothing at all", "  ", []],
])("finds %s", (_, search, expected) => {
  // Hits are compared as slices in text order: "dough sour" yields "Sour" first.
  const text = "Sour\ndough rises";
  expect(findMatches(text, search).map(({ start, end }) => text.slice(start, end))).toEqual(expected);
});

it("marks what a very long text begins with, and as many of its words as are searched for", () => {
  expect(findMatches("x".repeat(9000), "x".repeat(9000))).toEqual(
    Array.from({ length: 9 }, (_, index) => ({ start: 1000 * index, end: 1000 * (index + 1) })),
  );
  // Counting from 10,000 gives every word five digits, so none begins another and each kept term
  // adds exactly one hit.
  const words = Array.from({ length: 5000 }, (_, index) => `word${10_000 + index}`).join(" ");
  expect(findMatches(words, words)).toHaveLength(32);
});

it.each([
  ["munchen bier", "München bier"],
  ['bier "in munchen"', 'bier "in München"'],
  ["bier NOT wein", "bier NOT wein"],
  ["bar", "bar"],
])("spells %s as the text does", (search, expected) => {
  expect(spellAsIn("Bier in München", search)).toBe(expected);
});
