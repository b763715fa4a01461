import type { ElementPatterns } from "./count-elements.ts";

/** Before what begins a line, also in a quote or in a list. */
const LINE_START = "(?:^|\\n)[ \\t>]*";
const IS_DIVIDER = "(?:[ \\t]+[-*]){2}[ \\t]*(?:\\n|$)";

/**
 * Blocks hold markdown as it stood in the source, so the same expressions find the same in both. That is why they leave
 * out by themselves what would be counted twice: the signs around code are no inline code, its two fences are one block.
 */
export const MARKDOWN_PATTERNS = {
  code_block: `${LINE_START}\`\`\`[\\s\\S]*?\\n[ \\t>]*\`\`\``,
  inline_code: "`[^`\\n]+`",
  list_item: `${LINE_START}[-*+](?!${IS_DIVIDER})(?=\\s|$)`,
  numbered_item: `${LINE_START}\\d{1,9}[.)](?=\\s|$)`,
  heading_1: `${LINE_START}#[ \\t]`,
  heading_2: `${LINE_START}##[ \\t]`,
  heading_3: `${LINE_START}###[ \\t]`,
} satisfies ElementPatterns;

/** Of assistants, whose answers are markdown. The line below a table's head is no row. */
export const ANSWER_PATTERNS = {
  link: "(?<!!)\\[[^\\[\\]\\n]*\\]\\(",
  table_row: `${LINE_START}\\|(?![ \\t:|-]*(?:\\n|$))`,
  ...MARKDOWN_PATTERNS,
} satisfies ElementPatterns;
