/**
 * Finds the fenced code blocks of a text by one pattern; a fence that names no language counts as
 * text.
 */
export interface CodeBlock {
  readonly language: string;
  readonly code: string;
  /** Where its opening fence begins, in UTF-16 units. */
  readonly startIndex: number;
}

/**
 * The code ends at the next three backticks, so a fence that is never closed gives no block.
 */
const FENCED_CODE = /```([A-Za-z0-9_+-]*)\n(.*?)```/gs;

export function extractCodeBlocks(text: string): CodeBlock[] {
  return Array.from(text.matchAll(FENCED_CODE), ({ 1: language, 2: code = "", index }) => ({
    language: language || "text",
    code,
    startIndex: index,
  }));
}
