const MAX_LENGTH = 200;

/** How a turn shows itself where only one line of it has room. */
export function firstLine(text: string): string {
  const [line = ""] = text.trim().split(/\r?\n/, 1);
  if (line.length <= MAX_LENGTH) return line;
  // The cut must not leave half of a character.
  return `${line.slice(0, MAX_LENGTH).replace(/[\uD800-\uDBFF]$/, "")}...`;
}
