/*
 * Checks how flat annotations become a tree, with both written in short forms: shown builds the
 * tree from a text with "@" for each block marker, and outline writes it as one line. Blocks and
 * markers meet by their order, while marks refer to places in the text, where a marker counts as
 * one sign.
 */
import { describe, expect, it } from "vitest";
import type { PlainRecord } from "../../../../shared/values.ts";
import { type ContentNode, textOf, toContentTree } from "./content-tree.ts";

/**
 * The tree takes the number of parents as the depth of a block and doesn't read their names.
 */
const block = (type: string, parents: string[] = [], selfClosing = false) => ({
  type,
  parents,
  selfClosing,
  attributes: {},
});
const mark = (type: string, start: number, end: number, attributes = {}) => ({
  type,
  range: `[${start}..${end})`,
  attributes,
});

/** "paragraph(one strong(two))" */
const outline = (nodes: readonly ContentNode[]): string =>
  nodes.map((node) => (typeof node === "string" ? node : `${node.type}(${outline(node.children)})`)).join("");

const shown = (text: string, blocks: PlainRecord[], marks: PlainRecord[] = [], highlight?: string) =>
  outline(toContentTree({ text: text.replaceAll("@", "\uFFFC"), blocks, marks }, highlight));

describe("toContentTree", () => {
  // The ordered list has two parents, as the paragraph "one" before it, and so ends that paragraph
  // but stays within the item.
  it("puts lists into their items, and text behind a list beside it", () => {
    const blocks = [
      block("bullet_list"),
      block("list_item", ["bullet_list"]),
      block("paragraph", ["bullet_list", "list_item"]),
      block("ordered_list", ["bullet_list", "list_item"]),
      block("list_item", ["bullet_list", "list_item", "ordered_list"]),
      block("list_item", ["bullet_list"]),
      block("paragraph"),
    ];
    expect(shown("@@@one\n@@two@three\n\n@four", blocks)).toBe(
      "bullet_list(list_item(paragraph(one)ordered_list(list_item(two)))list_item(three))paragraph(four)",
    );
  });

  // Of two marks that overlap, the later one is cut in two: "cd" inside of strong, "ef" beside it.
  // An address with "(" in it keeps its ")" but not the full stop.
  it.each([
    [
      "marks in each other",
      "@ab cd",
      [mark("strong", 1, 6), mark("emphasis", 4, 6)],
      "strong(ab emphasis(cd))",
    ],
    [
      "marks that overlap",
      "@abcdef",
      [mark("strong", 1, 5), mark("emphasis", 3, 7)],
      "strong(abemphasis(cd))emphasis(ef)",
    ],
    ["line breaks without text", "@ab", [mark("hardbreak", 2, 2)], "a\nb"],
    ["an address", "@see https://a.example/b_(c).", [], "see plain_address(https://a.example/b_(c))."],
    ["no address in another link", "@https://a.example", [mark("link", 1, 18)], "link(https://a.example)"],
  ])("draws %s", (_, text, marks, expected) => {
    expect(shown(text, [block("paragraph")], marks)).toBe(`paragraph(${expected})`);
  });

  // The link covers nothing but the marker at 5, so it has to be open before the picture is added.
  it("keeps a picture where it stands in the text and its link", () => {
    const blocks = [block("paragraph"), block("media", ["paragraph"], true)];
    expect(shown("@see @ here", blocks, [mark("link", 5, 6)])).toBe("paragraph(see link(media()) here)");
  });

  it("keeps the source of a reference with it", () => {
    const blocks = [block("paragraph"), block("transclusion", ["paragraph"], true)];
    expect(shown("@as @((abc_def-1)) says", blocks)).toBe("paragraph(as transclusion(((abc_def-1))) says)");
  });

  // A block of type "text" opens nothing; it ends the list item, and what follows goes to the
  // paragraph.
  it("lets text go on behind a block that ended in it", () => {
    const blocks = [block("paragraph"), block("list_item", ["paragraph"]), block("text", ["paragraph"])];
    expect(shown("@see@@ here", blocks)).toBe("paragraph(seelist_item() here)");
  });

  it("leaves out the files that stand nowhere in the text", () => {
    const file = { ...block("media", [], true), attributes: { source: "metadata" } };
    expect(shown("@@one", [file, block("paragraph")], [mark("strong", 2, 5)])).toBe("paragraph(strong(one))");
  });

  // Within a link, the sign would make "moc.a" read as "a.com"; outside of links it stays in the
  // text.
  it("doesn't let a link turn the direction of its letters", () => {
    expect(shown("@\u202Emoc.a", [block("paragraph")], [mark("link", 1, 7)])).toBe("paragraph(link(moc.a))");
  });

  // 100,000 signs follow the address; a search for its end that started anew at each of them would
  // take far too long.
  it("finds the end of an address at once, whatever stands behind it", () => {
    const signs = ").".repeat(50_000);
    expect(shown(`@http://a.example${signs}`, [block("paragraph")])).toBe(
      `paragraph(plain_address(http://a.example)${signs})`,
    );
  });

  it("keeps white space in code, and finds what is searched for there", () => {
    const marks = [mark("code_inline", 1, 8)];
    expect(shown("@a = b\n  c\n", [block("fence")], marks, '"B"')).toBe("fence(a = search_match(b)\n  c\n)");
  });

  // A marker without a block of its own opens nothing, so "one" and " two" stay in one paragraph.
  // A range that runs backwards is skipped, and one that ends too late stops with the text.
  it.each([
    ["no annotations", "one\ntwo", [], [], "paragraph(one\ntwo)"],
    ["text before the first block", "one@two", [block("paragraph")], [], "paragraph(one)paragraph(two)"],
    ["fewer blocks than markers", "@one@ two", [block("paragraph")], [], "paragraph(one two)"],
    ["missing parents", "@one", [block("list_item", ["bullet_list"])], [], "list_item(one)"],
    ["blocks that are none", "@one", [{}], [], "paragraph(one)"],
    [
      "ranges beyond the text, backwards and unreadable",
      "@one",
      [block("paragraph")],
      [mark("strong", 2, 99), mark("strong", 3, 1), { type: "strong", range: "all" }, {}],
      "paragraph(ostrong(ne))",
    ],
  ])("shows all text in spite of %s", (_, text, blocks, marks, expected) => {
    expect(shown(text, blocks, marks)).toBe(expected);
  });

  // Looks at the text alone: past the limit, blocks lie beside each other and further marks are
  // left out, but no letter is lost.
  it("limits how deep blocks and marks lie in each other", () => {
    const depth = 500;
    const blocks = Array.from({ length: depth }, (_, index) =>
      block("blockquote", Array(index).fill("blockquote")),
    );
    const text = `${"\uFFFC".repeat(depth)}deep`;
    const marks = Array.from({ length: depth }, () => mark("strong", depth, depth + 4));
    const tree = toContentTree({ text, blocks, marks });
    expect(tree.map(textOf).join("")).toBe("deep");
  });
});
