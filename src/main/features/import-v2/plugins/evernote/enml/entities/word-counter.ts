import { countWords } from "../../../../../../libs/count-words.ts";
import type { EnmlNode } from "../enml-node.ts";

/** Words go on through these elements, as in "<b>H</b>ouse". */
const INLINE_ELEMENTS: ReadonlySet<string> = new Set(
  "a abbr acronym b big cite code dfn em font i kbd q s samp small span strike strong sub sup tt u var".split(
    " ",
  ),
);

/** Counts the words of a text that comes in pieces. */
export class WordCounter {
  count = 0;
  #isWithinWord = false;

  addText(text: string): void {
    if (text === "") return;
    this.count += countWords(text);
    if (this.#isWithinWord && /^\S/.test(text)) this.count -= 1;
    this.#isWithinWord = /\S$/.test(text);
  }

  /** To be called before and after the node's children. */
  passEdge(node: EnmlNode): void {
    const isInline =
      node.type === "enmlText" || (node.type === "enmlElement" && INLINE_ELEMENTS.has(node.name));
    if (!isInline) this.#isWithinWord = false;
  }

  /** The words of a block that stands in this text. */
  absorb({ count }: WordCounter): void {
    this.count += count;
    this.#isWithinWord = false;
  }
}
