import type { Root } from "mdast";

/** Characters that can mean something anywhere in markdown, and the beginnings of addresses that become links. */
const INLINE_MARKUP = /[\\`*_[<&~@\0]|:\/\/|www\./i;
/** Line beginnings that open a block, change the one above or are dropped; white space at the end is dropped too. */
const LINE_MARKUP = /^(?:[^\S\n]|[#>+\-=|:]|\d{1,9}[.)])|[^\S\n]$/m;

/**
 * The tree of a markdown text without any markup, at a hundredth of the price of parsing it; nothing when the text may
 * hold markup. Most blocks are such texts.
 */
export function plainParagraphs(text: string): Root | undefined {
  if (INLINE_MARKUP.test(text) || LINE_MARKUP.test(text)) return undefined;
  const paragraphs = text.split(/\n{2,}/).map((paragraph) => paragraph.replace(/^\n|\n$/g, ""));
  return {
    type: "root",
    children: paragraphs
      .filter((value) => value !== "")
      .map((value) => ({ type: "paragraph", children: [{ type: "text", value }] })),
  };
}
