import type { Element, Nodes, Root } from "hast";

interface Span {
  readonly start: number;
  readonly end: number;
  /** Some letters get longer in lower case. */
  readonly lowerStart: number;
  readonly lowerEnd: number;
}

/**
 * The text of every element of a tree: all that is written below it, joined. It is gathered once, and each element's
 * is a slice of it, so that deep nesting costs neither time nor memory.
 */
export class TextContents {
  readonly #spans = new Map<Element | Root, Span>();
  readonly #text: string;
  readonly #lower: string;
  readonly #places = new Map<string, readonly number[]>();

  constructor(tree: Nodes) {
    const texts: string[] = [];
    const lowerTexts: string[] = [];
    let end = 0;
    let lowerEnd = 0;
    const read = (node: Nodes): void => {
      if (node.type === "text") {
        const lower = node.value.toLowerCase();
        texts.push(node.value);
        lowerTexts.push(lower);
        end += node.value.length;
        lowerEnd += lower.length;
      }
      if (node.type !== "element" && node.type !== "root") return;
      const start = end;
      const lowerStart = lowerEnd;
      for (const child of node.children) read(child);
      this.#spans.set(node, { start, end, lowerStart, lowerEnd });
    };
    read(tree);
    this.#text = texts.join("");
    this.#lower = lowerTexts.join("");
  }

  getTextContent(element: Element | Root): string {
    const { start, end } = this.#spanOf(element);
    return this.#text.slice(start, end);
  }

  getLowerCaseText(element: Element | Root): string {
    const { lowerStart, lowerEnd } = this.#spanOf(element);
    return this.#lower.slice(lowerStart, lowerEnd);
  }

  /** Whether the element's text holds a phrase, which is given in lower case. */
  holds(element: Element | Root, phrase: string): boolean {
    const places = this.#placesOf(phrase);
    if (places.length === 0) return false;
    const { lowerStart, lowerEnd } = this.#spanOf(element);
    const next = places[firstFrom(places, lowerStart)];
    return next !== undefined && next + phrase.length <= lowerEnd;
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
    for (let at = this.#lower.indexOf(phrase); at >= 0; at = this.#lower.indexOf(phrase, at + 1))
      places.push(at);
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
