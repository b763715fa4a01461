export type ElementCounts = Readonly<Record<string, number>>;

/** By which an element is found in a text: one pattern, or several whose findings are added. */
export type ElementPattern = string | readonly string[];
export type ElementPatterns = Readonly<Record<string, ElementPattern>>;

const EXPRESSION_CHARACTERS = /[\\()[\]{}+?|^$]/;

export function countElements(text: string, patterns: ElementPatterns): Record<string, number> {
  return Object.fromEntries(
    Object.entries(patterns).map(([element, pattern]) => [element, countPattern(text, pattern)]),
  );
}

/** Counts in a source and in the blocks made from it alike. */
export function countPattern(text: string, pattern: ElementPattern): number {
  if (typeof pattern !== "string") return pattern.reduce((sum, part) => sum + countPattern(text, part), 0);
  const expression = expressionOf(pattern);
  return expression ? countMatches(text, expression) : countOccurrences(text, pattern);
}

export function countMatches(text: string, expression: RegExp): number {
  let count = 0;
  for (const _ of text.matchAll(expression)) count += 1;
  return count;
}

/** Occurrences don't overlap. */
export function countOccurrences(text: string, literal: string): number {
  if (literal === "") return 0;
  let count = 0;
  let at = text.indexOf(literal);
  while (at !== -1) {
    count += 1;
    at = text.indexOf(literal, at + literal.length);
  }
  return count;
}

/** Markup such as "<a " or "[[" stands for itself. */
function expressionOf(pattern: string): RegExp | undefined {
  if (pattern.startsWith("<") || !EXPRESSION_CHARACTERS.test(pattern)) return undefined;
  try {
    return new RegExp(pattern, "g");
  } catch {
    return undefined;
  }
}

/** Adds the counts of all records, element by element. */
export function sumCounts(all: readonly ElementCounts[]): Record<string, number> {
  const sums = new Map<string, number>();
  for (const counts of all) {
    for (const [name, count] of Object.entries(counts)) sums.set(name, (sums.get(name) ?? 0) + count);
  }
  return Object.fromEntries(sums);
}
