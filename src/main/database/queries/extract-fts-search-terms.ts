export interface FtsSearchTerms {
  readonly positive: readonly string[];
  readonly negative: readonly string[];
}

const OPERATORS = new Set(["AND", "OR", "NOT", "NEAR"]);

/** The words that an FTS5 expression looks for, and those that it excludes, in lower case. */
export function extractFtsSearchTerms(expression: string): FtsSearchTerms {
  const words = expression
    .replace(/"([^"]*)"/g, "$1")
    .replaceAll("*", " ")
    .split(/\s+/);
  const positive: string[] = [];
  const negative: string[] = [];
  for (const [index, word] of words.entries()) {
    if (!word || OPERATORS.has(word.toUpperCase())) continue;
    const list = words[index - 1]?.toUpperCase() === "NOT" ? negative : positive;
    list.push(word.toLowerCase());
  }
  return { positive, negative };
}
