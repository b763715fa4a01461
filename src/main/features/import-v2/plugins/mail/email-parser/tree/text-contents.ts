import type { Element, Nodes, Root } from "hast";

interface Span {
  readonly start: number;
  readonly end: number;
}

/** The only letter that gets longer in lower case. */
const DOTTED_I = "\u0130";

/**
 * The text of every element of a tree: all that is written below it, joined. It is gathered once, and each element's
 * is a slice of it, so that deep nesting costs neither time nor memory.
 */
export class TextContents {
  readonly #spans = new Map<Element | Root, Span>();
  readonly #text: string;
  #lower: string | undefined;
  readonly #places = new Map<string, readonly number[]>();

  constructor(tree: Nodes) {
    const texts: string[] = [];
    let end = 0;
    const read = (node: Nodes): void => {
      if (node.type === "text") {
        texts.push(node.value);
        end += node.value.length;
      }
      if (node.type !== "element" && node.type !== "root") return;
      const start = end;
      for (const child of node.children) read(child);
      this.#spans.set(node, { start, end });
    };
    read(tree);
    this.#text = texts.join("");
  }

  getTextContent(element: Element | Root): string {
    const { start, end } = this.#spanOf(element);
    return this.#text.slice(start, end);
  }

  getLowerCaseText(element: Element | Root): string {
    const { start, end } = this.#spanOf(element);
    return this.#readLowerCase().slice(start, end);
  }

  /** Whether the element's text holds a phrase, which is given in lower case. */
  holds(element: Element | Root, phrase: string): boolean {
    const places = this.#placesOf(phrase);
    if (places.length === 0) return false;
    const { start, end } = this.#spanOf(element);
    const next = places[firstFrom(places, start)];
    return next !== undefined && next + phrase.length <= end;
  }

  /** Each letter at its place. */
  #readLowerCase(): string {
    this.#lower ??= this.#text.replaceAll(DOTTED_I, "i").toLowerCase();
    return this.#lower;
  }

  #spanOf(element: Element | Root): Span {
    const span = this.#spans.get(element);
    if (!span) throw new Error("The element is not in this tree");
    return span;
  }

  #placesOf(phrase: string): readonly number[] {
    const known = this.#places.get(phrase);
    if (known) return known;
    const places: number[] = [];
    const text = this.#readLowerCase();
    for (let at = text.indexOf(phrase); at >= 0; at = text.indexOf(phrase, at + 1)) places.push(at);
    this.#places.set(phrase, places);
    return places;
  }
}

/** The index of the first place that does not come before a position. Places ascend. */
function firstFrom(places: readonly number[], position: number): number {
  let low = 0;
  let high = places.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (places[middle]! < position) low = middle + 1;
    else high = middle;
  }
  return low;
}
