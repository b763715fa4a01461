/**
 * Nothing in these patterns can match in two ways, so that their time grows only with the text. Those that look behind
 * begin with a sign all the same, which is found many times faster.
 */
const LINK = /\[([^[\]]+)\]\([^)]*\)/g;
const IMAGE = /!\[([^[\]]*)\]\([^)]*\)/g;
/** White space before a marker goes too, but for the end of the line before. */
const LIST_MARKER = /(?:^|(?<=\S[^\S\n]*\n))\s*(?:[-*+]|\d+\.)\s+/g;

export function markdownToPlainText(markdown: string): string {
  return withoutTargets(markdown)
    .replace(/\*\*(?<!\\\*\*)(?!\*)([^*\\]*(?:\\.[^*\\]*)*)\*\*/gs, "$1")
    .replace(/\*(?<!\\\*)(?!\*)([^*\\]*(?:\\.[^*\\]*)*)\*/gs, "$1")
    .replace(/__(?<!\\__)([^_]+)__/g, "$1")
    .replace(/_(?<!\\_)([^_]+)_/g, "$1")
    .replace(/`(?<!\\`)([^`]+)`/g, "$1")
    .replace(/^#{1,6}\s+/gm, "")
    .replace(/^(?:>\s+)+/gm, "")
    .replace(LIST_MARKER, "")
    .replace(/^-{3,}$/gm, "")
    .replace(/\n{3,}/g, "\n\n")
    .replace(/\\([\\*_`~[&<#+|])/g, "$1")
    .trim();
}

/** Behind the last parenthesis no target can end, however many begin there. */
function withoutTargets(markdown: string): string {
  const end = markdown.lastIndexOf(")") + 1;
  return markdown.slice(0, end).replace(IMAGE, "$1").replace(LINK, "$1") + markdown.slice(end);
}
