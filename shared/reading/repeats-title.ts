import { titleOf } from "./title-of.ts";

/** Many sources call an entry by what it begins with. Signs and blanks don't make it another text. */
export function repeatsTitle(text: string, title: string): boolean {
  const words = toWords(text);
  return words !== "" && (words === toWords(title) || words === toWords(titleOf({ content: title })));
}

const toWords = (text: string): string =>
  text
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, " ")
    .trim()
    .toLowerCase();
