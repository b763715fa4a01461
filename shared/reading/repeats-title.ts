import { titleOf } from "./title-of.ts";
import { toWords } from "./to-words.ts";

/** Many sources call an entry by what it begins with. Signs and blanks don't make it another text. */
export function repeatsTitle(text: string, title: string): boolean {
  const words = toWords(text);
  return words !== "" && (words === toWords(title) || words === toWords(titleOf({ content: title })));
}
