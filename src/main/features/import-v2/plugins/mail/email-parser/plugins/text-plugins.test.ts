/*
 * Checks how text is repaired and how white space is normalized, by passing short snippets through
 * one plugin each. Characters that are hard to tell apart or can't be seen are written as escapes.
 */
import { expect, it } from "vitest";
import { transformHtml } from "../testing/transform-html.ts";
import { cleanTextEncoding } from "./clean-text-encoding.ts";
import { normalizeWhitespace } from "./normalize-whitespace.ts";

/**
 * One unit of filler. The pattern for it needs at least two in a row, so a single unit is left to
 * the rules for stray letters, which take Í and both â but leave the two hard spaces.
 */
const FILLER = "\u00CD\u00A0\u00E2\u00A0\u00E2";

it.each([
  ["an apostrophe", "it\u00E2\u0080\u0099s", "it's"],
  ["the euro sign", "5 \u00E2\u0082\u00AC", "5 €"],
  ["the degree sign", "5\u00C2\u00BA", "5°"],
  ["spaces", "one\u00C2\u00A0two\u00C2 three", "one two three"],
  ["filler behind a preview", `a${FILLER.repeat(3)}b`, "ab"],
  ["a single unit of filler", `a${FILLER}`, "a\u00A0\u00A0"],
  ["curly quotes", "\u201Ea\u201C \u2013 \u2018b\u2019 \u00ABc\u00BB", "\"a\" \u2013 'b' \u00ABc\u00BB"],
  ["what can't be seen", "a\u00ADb\u200Bc\u200Cd\u0007\u0085e", "abcde"],
  ["long gaps", "a      b   c", "a b   c"],
  ["no words that end in such letters", "AQUÍ hâlâ, Í dag, HALÂ", "AQUÍ hâlâ, Í dag, HALÂ"],
  ["no joiners that belong to a word", "می\u200Cخواهم 👨\u200D👩", "می\u200Cخواهم 👨\u200D👩"],
])("repairs %s", (_, text, expected) => {
  expect(transformHtml(`<p>${text}</p>`, cleanTextEncoding()).html).toBe(`<p>${expected}</p>`);
});

// The two characters fixed are the curly quotes. Soft hyphens and zero-width characters have
// counters of their own.
it("counts what it repaired", () => {
  const { metadata } = transformHtml("<p>a\u00ADb\u200Bc</p><p>\u201Cd\u201D</p>", cleanTextEncoding());
  expect(metadata.textEncodingCleaning).toEqual({
    charactersFixed: 2,
    softHyphensRemoved: 1,
    zeroWidthCharsRemoved: 1,
  });
});

it("takes dashes and hard spaces too when asked to", () => {
  const plugin = cleanTextEncoding({ normalizeDashes: true, preserveNonBreakingSpaces: false });
  expect(transformHtml("a\u2013b\u2011c\u00A0d", plugin).html).toBe("a-b-c d");
});

// The bars show where one text ends and the next begins, so it can be seen which spaces were
// trimmed at the edges of an element.
it.each([
  [{}, "a b|c|"],
  [{ trimText: false }, " a b |c| "],
  [{ preserveLineBreaks: true }, "a \n b|c|"],
])("normalizes white space with %j", (options, expected) => {
  const { html } = transformHtml("<i> a \n \n  b </i>|<b>c</b>|<i> </i>", normalizeWhitespace(options));
  expect(html.replace(/<[^>]*>/g, "")).toBe(expected);
});
