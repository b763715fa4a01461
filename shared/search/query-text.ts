const PARTS = /"[^"]*"?|\S+/g;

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

/** Words, and phrases with their quotation marks. */
export const partsOf = (text: string): string[] => text.match(PARTS) ?? [];
