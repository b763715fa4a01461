/** Browsers cut elements that are higher than some 33 million device pixels, which 1.5 times zoomed are fewer. */
const HIGHEST_ELEMENT = 8_000_000;
/** Up to here from either end, the scrollbar tells the true place. */
const TRUE_ENDS = 500_000;
/** Less is scrolled by a wheel or a key, more by dragging the scrollbar. */
const LONGEST_STEP = 4000;

/**
 * Lets people scroll through a list that is higher than an element can be. Steps scroll as far as they say, while the
 * scrollbar stands for the whole list.
 */
export class ScrollScale {
  /** How far down the list one is. */
  top = 0;
  /** What the element's own scroll position lacks. */
  shift = 0;
  #height = 0;
  #viewport = 0;

  resize(listHeight: number, viewportHeight: number): void {
    this.#height = listHeight;
    this.#viewport = viewportHeight;
    this.top = this.#limit(this.top);
  }

  /** Of the element that stands for a list of this height. */
  static elementHeight(listHeight: number): number {
    return Math.min(listHeight, HIGHEST_ELEMENT);
  }

  /** The element has been scrolled. Answers false once it should rather stand at `toElement()`. */
  follow(elementTop: number): boolean {
    const stepped = elementTop + this.shift;
    const isStep = Math.abs(stepped - this.top) < LONGEST_STEP;
    this.top = this.#limit(isStep ? stepped : Math.round(this.#toList(elementTop)));
    // Whoever steps keeps the shift, and with it every row its place in the element.
    if (!isStep || this.top !== stepped) this.shift = this.top - elementTop;
    const isNearEnd = Math.min(this.top, this.#height - this.#viewport - this.top) <= TRUE_ENDS;
    return Math.abs(this.toElement() - elementTop) < (isNearEnd ? 1 : TRUE_ENDS / 2);
  }

  /** Goes to a place in the list. The element has to be scrolled to the answer. */
  moveTo(top: number): number {
    this.top = this.#limit(top);
    const elementTop = this.toElement();
    this.shift = this.top - elementTop;
    return elementTop;
  }

  /** Where the element should stand, so that its scrollbar tells the place. */
  toElement(): number {
    const excess = this.#height - ScrollScale.elementHeight(this.#height);
    if (excess <= 0) return this.top;
    const longest = this.#height - this.#viewport;
    if (this.top <= TRUE_ENDS) return this.top;
    if (this.top >= longest - TRUE_ENDS) return this.top - excess;
    return Math.round(TRUE_ENDS + (this.top - TRUE_ENDS) / this.#stretch(longest, excess));
  }

  #toList(elementTop: number): number {
    const excess = this.#height - ScrollScale.elementHeight(this.#height);
    if (excess <= 0) return elementTop;
    const longest = this.#height - this.#viewport;
    if (elementTop <= TRUE_ENDS) return elementTop;
    if (elementTop >= longest - excess - TRUE_ENDS) return elementTop + excess;
    return TRUE_ENDS + (elementTop - TRUE_ENDS) * this.#stretch(longest, excess);
  }

  #stretch(longest: number, excess: number): number {
    const middle = longest - 2 * TRUE_ENDS;
    return middle / (middle - excess);
  }

  #limit(top: number): number {
    return Math.max(0, Math.min(top, this.#height - this.#viewport));
  }
}
