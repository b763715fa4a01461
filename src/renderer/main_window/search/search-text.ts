/** The index holds no shorter pieces of text. */
const SHORTEST_WORD = 3;
const PARTS = /"[^"]*"?|\S+/g;
const OPERATORS: readonly string[] = ["AND", "OR", "NOT"];

/**
 * What the main part is asked for. There "not" excludes the next word, but who types "do not disturb" means all three:
 * only capitals exclude. And while a phrase is being typed, its second quotation mark is still missing.
 */
export function toQuery(typed: string): string {
  const closed = typed.replace(/(?<=^|\s)"[^"]*$/, (phrase) => (phrase.length > 1 ? `${phrase}"` : ""));
  return partsOf(closed)
    .map((part) => (part === "not" ? '"not"' : part))
    .join(" ");
}

/** Words that are too short to be found, unless they belong to a phrase. */
export function listIgnoredWords(typed: string): string[] {
  return partsOf(typed).filter((part) => !OPERATORS.includes(part) && isShort(part));
}

export function hasFindableWord(typed: string): boolean {
  return partsOf(typed).some((part) => !OPERATORS.includes(part) && !isShort(part));
}

/** Short words are in nearly every text, and don’t tell one from another. */
const TELLING_LENGTH = 5;
const MOST_ALTERNATIVES = 5;

/** Asks for texts that hold some of several words. Nothing where operators or quotes say what must be there. */
export function toAnyWordQuery(typed: string): string | null {
  if (/"|(?:^|\s)(?:AND|OR|NOT)(?=\s|$)/.test(typed)) return null;
  const words = [...new Set(typed.match(/[\p{L}\p{M}\p{N}]+/gu))].filter((word) => !isShort(word));
  if (words.length < 2) return null;
  const telling = words.filter(({ length }) => length >= TELLING_LENGTH);
  return (telling.length > 0 ? telling : words)
    .toSorted((one, other) => other.length - one.length)
    .slice(0, MOST_ALTERNATIVES)
    .map((word) => `"${word}"`)
    .join(" OR ");
}

const partsOf = (text: string): string[] => text.match(PARTS) ?? [];

function isShort(part: string): boolean {
  const word = part.replace(/^[^\p{L}\p{N}]+|[^\p{L}\p{N}]+$/gu, "");
  return [...word].length < SHORTEST_WORD;
}
