import type { BlockifyMarkdownOptions } from "./markdown-walk.ts";

/** An embedded file, or a link whose target has no scheme and is no place in the same text. */
const FILE_REFERENCE = /!\[\[|\]\(<?(?![a-z][a-z\d+.-]*:|\/\/|#)[^\s)]/i;

/** Where the files lie that a block refers to, if it refers to any. */
export function resourcePathOf(
  content: string,
  { stableIdContext: { resourcePath } }: BlockifyMarkdownOptions,
): { resourcePath?: string } {
  return resourcePath !== undefined && FILE_REFERENCE.test(content) ? { resourcePath } : {};
}
