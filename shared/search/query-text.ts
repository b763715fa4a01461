const PARTS = /"[^"]*"?|\S+/g;
const SIGNS_OF_SYNTAX = /[()^]/;
/** "sorted()", "file(s)". */
const WORD_WITH_BRACKETS = /^[^"()^]*[\p{L}\p{N}_]\([^"()^]*\)[^"()^]*$/u;
const END_OF_SENTENCE = /[.,;:!?]+$/;

/**
 * What the main part is asked for. There "not" excludes the next word, but who types "do not disturb" means all three:
 * only capitals exclude. While a phrase is being typed, its second quotation mark is still missing. And brackets would have
 * all words searched as one phrase, also those that belong to a word.
 */
export function toQuery(typed: string): string {
  const parts = partsOf(typed);
  if (parts.some(isNeitherWordNorPhrase)) return typed;
  return parts
    .map((part) =>
      part === "not" || WORD_WITH_BRACKETS.test(part)
        ? `"${part.replace(END_OF_SENTENCE, "")}"`
        : closePhrase(part),
    )
    .join(" ");
}

const isNeitherWordNorPhrase = (part: string): boolean =>
  SIGNS_OF_SYNTAX.test(part) && !part.startsWith('"') && !WORD_WITH_BRACKETS.test(part);

const closePhrase = (part: string): string =>
  part === '"' ? "" : part.replace(/^"[^"]+$/, (phrase) => `${phrase}"`);

/** Words, and phrases with their quotation marks. */
export const partsOf = (text: string): string[] => text.match(PARTS) ?? [];
