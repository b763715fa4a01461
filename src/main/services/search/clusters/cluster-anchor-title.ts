const MAX_LENGTH = 80;

/** The first line that says something, or nothing. */
export function clusterAnchorTitle(content: unknown): string | null {
  if (typeof content !== "string") return null;
  const start = content.search(/\S/);
  if (start < 0) return null;
  const end = content.indexOf("\n", start);
  const line = content.slice(start, end < 0 ? undefined : end).trimEnd();
  if (line.length <= MAX_LENGTH) return line;
  const beginning = line.slice(0, MAX_LENGTH);
  // Half of a character that takes two units would be no text.
  return `${beginning.replace(/[\uD800-\uDBFF]$/, "").trimEnd()}…`;
}
