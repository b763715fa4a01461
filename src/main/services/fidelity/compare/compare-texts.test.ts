/*
 * Pins down the word comparison and the markup stripping that text preservation rests on, each
 * with a table of cases.
 */
import { expect, it } from "vitest";
import { compareTexts } from "./compare-texts.ts";
import { stripMarkup } from "./strip-markup.ts";

// Expected ratios count letters: "one two" has 6 of the 15 in "one two three four", but 2 of its 4
// words. In "go and go" 5 of 7 letters and 2 of 3 words arrive.
it.each([
  ["the same text", "One two three", "One two three", 1, 1],
  ["other signs and a speaker's name", "One, two - [x] three!", "Ann 0:03\nOne two\n* three", 1, 1],
  ["a lost end", "one two three four", "one two", 6 / 15, 0.5],
  ["a word that came once instead of twice", "go and go", "go and", 5 / 7, 2 / 3],
  ["a text that came twice", "one two", "one two\none two", 2, 1],
  ["a cut within Chinese, which has no blanks", "今天天气很好", "今天天", 0.5, 0.5],
  ["a text without words", "???", "", 1, 1],
])("sees %s", (_, source, blocks, ratio, overlap) => {
  const likeness = compareTexts(source, blocks);
  expect(likeness.ratio).toBeCloseTo(ratio);
  expect(likeness.overlap).toBeCloseTo(overlap);
});

// The last case holds two edges: 1114112 is one above the highest Unicode code point, so it stays
// as written, and "&amp;lt;" is decoded once, not twice.
it.each([
  [
    '<?xml version="1.0"?><!DOCTYPE en-note SYSTEM "x">\n<en-note><div>Hello<br/>there</div></en-note>',
    "Hello there",
  ],
  ["<![CDATA[Tom &amp; Jerry &#x263A; &#9731; &nbsp;&unknown;]]>", "Tom & Jerry ☺ ☃ &unknown;"],
  ['Seen <DIV style="--en-chs:abc">encoded <b>copy</b></DIV> once', "Seen once"],
  ["1 < 2 and 3 > 2, <3", "1 < 2 and 3 > 2, <3"],
  ["&#1114112; &amp;lt;", "&#1114112; &lt;"],
])("reads the text of %s", (markup, text) => {
  expect(stripMarkup(markup)).toBe(text);
});
