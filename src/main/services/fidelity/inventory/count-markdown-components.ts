import { countElements } from "./count-elements.ts";
import { ANSWER_PATTERNS } from "./markdown-patterns.ts";

const CODE_BLOCK = new RegExp(ANSWER_PATTERNS.code_block, "g");

/** What a text in markdown consists of. A comment in code looks like a heading, but is none. */
export function countMarkdownComponents(text: string) {
  let code_blocks = 0;
  const prose = text.replace(CODE_BLOCK, () => {
    code_blocks += 1;
    return "";
  });
  const { link, table_row, ...lines } = countElements(prose, ANSWER_PATTERNS);
  return {
    ...{ links: link, tables: table_row, code_blocks },
    lists: lines.list_item + lines.numbered_item,
    headings: lines.heading_1 + lines.heading_2 + lines.heading_3,
  };
}
