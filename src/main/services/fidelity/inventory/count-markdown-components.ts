import { countElements, countPattern } from "./count-elements.ts";
import { ANSWER_PATTERNS } from "./markdown-patterns.ts";

const CODE_BLOCK = new RegExp(ANSWER_PATTERNS.code_block, "g");

/** A comment in code looks like a heading, but is none. */
const withoutCodeBlocks = (text: string): string => text.replace(CODE_BLOCK, "");

/** What a text in markdown consists of. */
export function countMarkdownComponents(text: string) {
  const { link, table_row, ...lines } = countElements(withoutCodeBlocks(text), ANSWER_PATTERNS);
  return {
    links: link,
    tables: table_row,
    code_blocks: countPattern(text, ANSWER_PATTERNS.code_block),
    lists: lines.list_item + lines.numbered_item,
    headings: lines.heading_1 + lines.heading_2 + lines.heading_3,
  };
}
