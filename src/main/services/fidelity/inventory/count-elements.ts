export type ElementCounts<Name extends string = string> = Readonly<Record<Name, number>>;

/** By which an element is found in a text: one pattern, or several whose findings are added. */
export type ElementPattern = string | readonly string[];
export type ElementPatterns<Name extends string = string> = Readonly<Record<Name, ElementPattern>>;

const EXPRESSION_CHARACTERS = /[\\()[\]{}+?|^$]/;

export function countElements<Name extends string>(
  text: string,
  patterns: ElementPatterns<Name>,
): ElementCounts<Name> {
  const counts = Object.entries<ElementPattern>(patterns).map(([name, pattern]) => [
    name,
    countPattern(text, pattern),
  ]);
  return Object.fromEntries(counts);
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
export function sumCounts<Name extends string>(all: readonly ElementCounts<Name>[]): ElementCounts<Name> {
  const sums = new Map<string, number>();
  for (const counts of all) {
    for (const [name, count] of Object.entries<number>(counts)) sums.set(name, (sums.get(name) ?? 0) + count);
  }
  return Object.fromEntries(sums) as ElementCounts<Name>;
}
