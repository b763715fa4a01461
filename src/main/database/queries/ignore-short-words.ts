const SHORTEST_INDEXED_TEXT = 3;

/**
 * The index finds no text of one or two characters, so that "AI AND ethics" would find nothing. FTS5 passes over such
 * a word where a mere blank stands beside it. With NOT the blank would change what is excluded.
 */
export function ignoreShortWords(expression: string): string {
  const parts: string[] = expression.match(/"[^"]*(?:""[^"]*)*"\*?|\w+/g) ?? [];
  if (parts.includes("NOT")) return expression;
  return parts
    .filter((part, index) => part !== "AND" || !(isShort(parts[index - 1]) || isShort(parts[index + 1])))
    .join(" ");
}

function isShort(clause = ""): boolean {
  const text = clause.replace(/^"|"$/g, "").replaceAll('""', '"');
  return [...text].length < SHORTEST_INDEXED_TEXT;
}
