import { flushSync } from "react-dom";
import { Store } from "../../bridge/store.ts";
import { RowLayout } from "./row-layout.ts";
import { ScrollScale } from "./scroll-scale.ts";

/** Rows that are there although they aren't in sight yet. */
const MARGIN_ROWS = 12;
/** So many rows come into the window at a time, rather than each by itself. */
const STEP_ROWS = 4;
const RESTING_MS = 150;
/** Until the list's own height is known. */
const USUAL_HEIGHT = 800;

/** What stands at the upper edge. */
export interface RowPlace {
  readonly index: number;
  /** How much of the row is hidden; less than nothing while its heading is in sight. */
  readonly hidden: number;
}

export const LIST_START: RowPlace = { index: 0, hidden: Number.NEGATIVE_INFINITY };

/** Heights of what sticks to the upper edge: before the rows, or over the first of them. */
export interface WindowEdge {
  readonly above?: number;
  readonly covered?: number;
}

/** The part of the list that has to be drawn. */
export interface DrawnRows {
  readonly first: number;
  readonly last: number;
  /** The row of each element. One that isn't needed keeps its row, wherever that stands. */
  readonly rows: readonly number[];
  /** What the places in the list exceed those in the element by. */
  readonly shift: number;
  readonly isMoving: boolean;
  readonly layout: RowLayout;
}

/** Draws of a long list only what is near the visible part, and keeps that in its place when rows come or go. */
export class RowWindow {
  readonly place: Store<RowPlace>;
  readonly drawn: Store<DrawnRows>;
  /** How many rows have come above what is in sight, until it gets to them. */
  readonly unseen = new Store(0);
  readonly #scale = new ScrollScale();
  #layout: RowLayout;
  #moved: number;
  #unseen = 0;
  #above = 0;
  #covered = 0;
  #room = USUAL_HEIGHT;
  #element: HTMLElement | null = null;
  #timer: ReturnType<typeof setTimeout> | undefined;

  /** `place` is where the list was left. */
  constructor(place: Store<RowPlace>, moved: number) {
    this.place = place;
    this.#moved = moved;
    this.#layout = new RowLayout(0, 1);
    const { index } = place.value;
    this.drawn = new Store<DrawnRows>({
      first: index,
      last: index,
      rows: [],
      shift: 0,
      isMoving: false,
      layout: this.#layout,
    });
  }

  /** For the element that scrolls. */
  readonly attach = (element: HTMLElement | null) => {
    if (!element) return;
    this.#element = element;
    const observer = new ResizeObserver(() => {
      this.#measure();
      // A list that was hidden has forgotten where it stood.
      element.scrollTop = this.#scale.moveTo(this.#scale.top);
      this.#draw(false);
    });
    observer.observe(element);
    element.addEventListener("scroll", this.#follow, { passive: true });
    return () => {
      this.#element = null;
      clearTimeout(this.#timer);
      observer.disconnect();
      element.removeEventListener("scroll", this.#follow);
    };
  };

  /**
   * Takes over how the rows stand now. `moved` counts by how many rows what is in sight has moved down within the list.
   */
  arrange(layout: RowLayout, moved: number, { above = 0, covered = 0 }: WindowEdge): void {
    const movedNow = moved - this.#moved;
    const index = Math.max(0, this.place.value.index + movedNow);
    // At the very top, a heading may come and go.
    const hidden = movedNow === 0 ? this.place.value.hidden : Math.max(this.place.value.hidden, -covered);
    this.#moved = moved;
    this.#unseen += Math.max(0, movedNow);
    this.#above = above;
    this.#covered = covered;
    this.#layout = layout;
    this.#measure();
    this.#moveTo(layout.bodyOf(index) + hidden);
  }

  /** Brings a row into sight: by moving as little as possible, to the middle or to the upper edge. */
  show(index: number, align: "nearest" | "center" | "start" = "nearest"): void {
    const bottom = this.#layout.topOf(index + 1);
    const start = this.#layout.bodyOf(index) - this.#covered;
    const { top } = this.#scale;
    if (align === "center") this.#moveTo((start + bottom - this.#room) / 2);
    else if (align === "start" || start < top) this.#moveTo(start);
    else if (bottom > top + this.#room) this.#moveTo(bottom - this.#room);
  }

  /** Whether no part of the row is hidden. */
  isInSight(index: number): boolean {
    const { top } = this.#scale;
    const isBelowEdge = this.#layout.bodyOf(index) - this.#covered >= top;
    return isBelowEdge && this.#layout.topOf(index + 1) <= top + this.#room;
  }

  /** That a page key passes by. */
  get pageRows(): number {
    return Math.max(1, Math.floor(this.#room / this.#layout.rowHeight) - 1);
  }

  readonly #follow = (): void => {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#moveTo(this.#scale.top), RESTING_MS);
    const isRight = this.#scale.follow(this.#element!.scrollTop);
    // Drawn with the same frame that shows the new scroll position.
    flushSync(() => (isRight ? this.#draw(true) : this.#moveTo(this.#scale.top, true)));
  };

  #measure(): void {
    this.#room = (this.#element?.clientHeight ?? USUAL_HEIGHT) - this.#above;
    this.#scale.resize(this.#layout.height, this.#room);
  }

  #moveTo(top: number, isMoving = false): void {
    const before = this.#scale.top - this.#scale.shift;
    const elementTop = this.#scale.moveTo(top);
    if (elementTop !== before && this.#element) this.#element.scrollTop = elementTop;
    this.#draw(isMoving);
  }

  #draw(isMoving: boolean): void {
    const { top, shift } = this.#scale;
    const layout = this.#layout;
    const index = layout.indexAt(top);
    this.place.set(top === 0 ? LIST_START : { index, hidden: top - layout.bodyOf(index) });
    this.#unseen = Math.min(this.#unseen, layout.indexAt(top + this.#covered));
    this.unseen.set(this.#unseen);
    const count = roundUp(this.#room / layout.rowHeight + 2 * MARGIN_ROWS) + STEP_ROWS;
    const last = Math.min(layout.indexAt(top + this.#room), layout.count - 1);
    this.drawn.set((drawn) => {
      const isKnown = drawn.rows.length === count && drawn.layout === layout;
      const isJump = isMoving && isKnown && (last < drawn.first || index > drawn.last);
      // Whoever drags the scrollbar passes by faster than the rows beside those in sight can be drawn.
      const range = isJump ? { first: index, last } : this.#withMargins(index, count);
      const next: DrawnRows = { ...range, shift, isMoving, layout, rows: drawn.rows };
      if (isSame(drawn, next)) return drawn;
      const rows = isKnown ? [...drawn.rows] : new Array<number>(count).fill(-1);
      for (let row = range.first; row <= range.last; row += 1) rows[row % count] = row;
      return { ...next, rows };
    });
  }

  #withMargins(index: number, count: number): { first: number; last: number } {
    const wanted = Math.floor((index - MARGIN_ROWS) / STEP_ROWS) * STEP_ROWS;
    const first = Math.max(0, Math.min(wanted, this.#layout.count - count));
    return { first, last: Math.min(first + count, this.#layout.count) - 1 };
  }
}

/**
 * To move an element takes the browser longer than to change it, so that all stay where they are while the list moves.
 * At rest they stand in the order in which they are read.
 */
export function listDrawn({ rows, isMoving, layout }: DrawnRows): { index: number; slot: number }[] {
  const drawn = rows
    .map((index, slot) => ({ index, slot }))
    .filter(({ index }) => index >= 0 && index < layout.count);
  return isMoving ? drawn : drawn.sort((one, other) => one.index - other.index);
}

const roundUp = (rows: number): number => Math.ceil(rows / STEP_ROWS) * STEP_ROWS;

const isSame = (one: DrawnRows, other: DrawnRows): boolean =>
  (Object.keys(one) as (keyof DrawnRows)[]).every((name) => one[name] === other[name]);
