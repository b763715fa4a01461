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

const partsOf = (text: string): string[] => text.match(PARTS) ?? [];

function isShort(part: string): boolean {
  const word = part.replace(/^[^\p{L}\p{N}]+|[^\p{L}\p{N}]+$/gu, "");
  return [...word].length < SHORTEST_WORD;
}
