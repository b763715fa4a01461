import { titleOf } from "./title-of.ts";
import { toWords } from "./to-words.ts";

/** No title is as long: of a text with many megabytes, the rest needn't be compared. */
const COMPARED_CHARACTERS = 2000;

/** Many sources call an entry by what it begins with. Signs and blanks don't make it another text. */
export function repeatsTitle(text: string, title: string): boolean {
  const words = toWords(text.slice(0, COMPARED_CHARACTERS));
  return words !== "" && (words === toWords(title) || words === toWords(titleOf({ content: title })));
}
