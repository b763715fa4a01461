/*
 * Compares the shortcuts to a tree with the full GFM parser, over short texts built from pairs of
 * markdown signs, letters and white space. Both `markdownTree` and `plainParagraphs` have to agree
 * with it wherever they give a tree.
 */
import { fromMarkdown } from "mdast-util-from-markdown";
import { gfmFromMarkdown } from "mdast-util-gfm";
import { gfm } from "micromark-extension-gfm";
import { describe, expect, it } from "vitest";
import { markdownTree } from "./parse-markdown.ts";
import { plainParagraphs } from "./plain-paragraphs.ts";

/**
 * The bar separates the pieces, so it has to be added afterwards, along with the white space and
 * control characters.
 */
const PIECES =
  "a|é|1|12.|3)|.|#|-|--|=|+|*|**|_|~|`|```|:-|<a>|>|[x]|[^a]|(b)|!|&#64;b.co|&|\\|a@b.co|www.a.b|http://x.y|://|?|$"
    .split("|")
    .concat("|", " ", "  ", "\n", "\n\n", "\t", "\r", "\0", "\u00a0", "\u2028", "\uFEFF", "\uFDD0");

/**
 * Each pair stands once at the start of a text and once at the start of a paragraph's second line,
 * where other rules hold.
 */
const TEXTS = PIECES.flatMap((first) =>
  PIECES.flatMap((second) => [first + second, `a\n${first}${second} b`]),
);

describe("the shorter ways to a markdown tree", () => {
  it("lead to the tree that the whole parser makes", () => {
    const wholeParser = { extensions: [gfm()], mdastExtensions: [gfmFromMarkdown()] };
    const differing = TEXTS.filter((text) => {
      const expected = withoutPositions(fromMarkdown(text, wholeParser));
      const plain = plainParagraphs(text);
      // `plainParagraphs` may decline a text, which is no difference.
      return [markdownTree(text), plain].some((tree) => tree && withoutPositions(tree) !== expected);
    });
    expect(differing).toEqual([]);
  });

  it.each(["", "Met Ann (and Bob), 3 p.m.: fine!", "One\nparagraph.\n\nAnother; it's short?\n"])(
    "are open to %j",
    (text) => {
      expect(plainParagraphs(text)).toBeDefined();
    },
  );
});

function withoutPositions(tree: object): string {
  return JSON.stringify(tree, (key, value) => (key === "position" ? undefined : value));
}
