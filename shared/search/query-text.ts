const PARTS = /"[^"]*"?|\S+/g;

/**
 * What the main part is asked for. There "not" excludes the next word, but who types "do not disturb" means all three:
 * only capitals exclude. And while a phrase is being typed, its second quotation mark is still missing.
 */
export function toQuery(typed: string): string {
  return partsOf(typed)
    .map((part) => (part === "not" ? '"not"' : closePhrase(part)))
    .join(" ");
}

const closePhrase = (part: string): string =>
  part === '"' ? "" : part.replace(/^"[^"]+$/, (phrase) => `${phrase}"`);

/** Words, and phrases with their quotation marks. */
export const partsOf = (text: string): string[] => text.match(PARTS) ?? [];
