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
  const text = "Sour\ndough rises";
  expect(findMatches(text, search).map(({ start, end }) => text.slice(start, end))).toEqual(expected);
});

it.each([
  ["munchen bier", "München bier"],
  ['bier "in munchen"', 'bier "in München"'],
  ["bier NOT wein", "bier NOT wein"],
  ["bar", "bar"],
])("spells %s as the text does", (search, expected) => {
  expect(spellAsIn("Bier in München", search)).toBe(expected);
});
