import { Store } from "../../bridge/store.ts";
import type { Arrangement, PlacedRow } from "./arrange-rows.ts";
import { chooseMatch } from "./choose-match.ts";
import { estimateHeight, UNKNOWN_HEIGHT } from "./estimate-height.ts";
import { HeightMap } from "./height-map.ts";

/** Where a block begins, in pixels below the upper edge of what is seen. */
export interface ReadingPlace {
  readonly id: number;
  readonly offset: number;
}

export interface Range {
  readonly first: number;
  readonly last: number;
}

/** What stands in the page: some rows, and the room of all others. */
export interface DrawnRows extends Range {
  readonly rows: readonly { readonly index: number; readonly place: PlacedRow | undefined }[];
  readonly above: number;
  readonly below: number;
}

/** How many screens are drawn above and below the visible one, and how near their ends may come. */
const DRAWN_SCREENS = 1;
const NEAR_SCREENS = 0.4;
/** How far away rows may be that are drawn because the reader has selected them. */
const SELECTED_SCREENS = 20;

/** Whoever drags the scrollbar through a long document rests for so long where he wants to read. */
const RESTING_MS = 60;

/** What is still being measured moves the text by less. */
const OWN_MOVE_PX = 100;

/** Where a found word stands that is further down in its block than a screen, so that one sees what surrounds it. */
const MATCH_BELOW_EDGE = 1 / 3;

const NOTHING: DrawnRows = { first: 0, last: -1, rows: [], above: 0, below: 0 };

/**
 * Draws only what is near the visible part of a document. The rows stand in the normal flow between two spacers: so the
 * browser itself keeps the text in its place while heights above it become known.
 */
export class DocumentWindow {
  readonly drawn = new Store<DrawnRows>(NOTHING);
  /** What the reader sees. */
  readonly visible = new Store<Range>({ first: 0, last: 0 });
  readonly #measured = new Map<number, number>();
  #arrangement: Arrangement = { places: [], hidden: new Uint8Array(), endless: [] };
  #heights = new HeightMap(new Float64Array());
  #scroller: HTMLElement | null = null;
  #isFocusWanted = false;
  #pinned: ReadingPlace | null = null;
  /** Where to show a block, unless what was searched for would be out of sight. */
  #sought: ReadingPlace | null = null;
  /** The row at the upper edge, until what has been fetched above it stands in the page. */
  #held: { readonly index: number; readonly offset: number } | null = null;
  /** Where the pinned block was brought to its place. */
  #pinnedTop = 0;
  #place: ReadingPlace | null = null;
  #timer: ReturnType<typeof setTimeout> | undefined;
  readonly #observer = new ResizeObserver((entries) => {
    for (const { target, borderBoxSize } of entries) this.#measure(target, borderBoxSize[0]!.blockSize);
    this.settle();
  });

  /** Where the reader is. */
  get place(): ReadingPlace | null {
    return this.#place;
  }

  /** The reader hasn't moved since he was led to what he looked for. */
  get isAtSought(): boolean {
    return this.#sought !== null;
  }

  /** For the element that scrolls. */
  readonly attach = (scroller: HTMLElement | null) => {
    if (!scroller) return;
    this.#scroller = scroller;
    this.#observer.observe(scroller);
    scroller.addEventListener("scroll", this.#hearScroll, { passive: true });
    for (const type of MOVES) scroller.addEventListener(type, this.#release, { passive: true });
    if (this.#isFocusWanted) this.focus();
    return () => {
      this.#scroller = null;
      clearTimeout(this.#timer);
      this.#observer.disconnect();
      scroller.removeEventListener("scroll", this.#hearScroll);
      for (const type of MOVES) scroller.removeEventListener(type, this.#release);
    };
  };

  /** As soon as there is something to read. */
  focus(): void {
    this.#isFocusWanted = !this.#scroller;
    this.#scroller?.focus({ preventScroll: true });
  }

  /** For the element of each row, which names its `data-index` and, once it is known, its `data-block`. */
  readonly attachRow = (row: HTMLElement | null) => {
    if (!row) return;
    this.#observer.observe(row);
    return () => this.#observer.unobserve(row);
  };

  /** How far below the upper edge a row begins. */
  offsetOf({ index }: PlacedRow): number {
    return this.#heights.topOf(index) - this.#scrollTop;
  }

  /** Takes over what has been fetched, opened or closed. `isMoved` if blocks changed their places. */
  arrange(arrangement: Arrangement, isMoved: boolean): void {
    if (isMoved) this.#pinned ??= this.#place;
    this.#held = isMoved ? null : (this.#held ?? this.#findTopRow());
    const { places, hidden } = arrangement;
    this.#arrangement = arrangement;
    this.#heights = new HeightMap(
      Float64Array.from(hidden, (isHidden, index) => {
        const place = places[index];
        if (isHidden) return 0;
        return place ? (this.#measured.get(place.row.id) ?? estimateHeight(place)) : UNKNOWN_HEIGHT;
      }),
    );
    this.#draw();
  }

  /** Scrolls to a block. It stays there, whatever loads around it, until the reader moves himself. */
  show(place: ReadingPlace, { isSought = false } = {}): void {
    this.#pinned = place;
    this.#sought = isSought ? place : null;
    this.#draw();
    this.settle();
  }

  /** To be called whenever the drawn rows have changed in the page. */
  readonly follow = (): void => {
    const held = this.#held;
    this.#held = null;
    // Otherwise it is enough to look when the rows have been measured: to ask now would cost a layout more.
    if (this.#pinned) this.settle();
    else if (held && this.#scroller) {
      const row = this.#scroller.querySelector(`[data-index="${held.index}"]`);
      if (row) scrollBy(this.#scroller, distanceOf(this.#scroller, row) - held.offset);
    }
  };

  settle(): void {
    if (!this.#scroller) return;
    if (this.#pinned && this.#sought)
      this.#pinned = bringMatchIntoSight(this.#scroller, this.#sought) ?? this.#pinned;
    if (this.#pinned) this.#keepInPlace(this.#scroller, this.#pinned);
    this.#look();
  }

  /** Assistive programs scroll without any of the reader's own signs. */
  readonly #hearScroll = (): void => {
    if (this.#scroller && this.#pinned) {
      const { scrollTop, clientHeight, scrollHeight } = this.#scroller;
      const isAtEnd = scrollTop + clientHeight >= scrollHeight - 1;
      const distance = this.#distanceTo(this.#scroller, this.#pinned);
      // A text that has just grown is only about to be brought to its place.
      const moves = [distance, scrollTop - this.#pinnedTop];
      if (!isAtEnd && moves.every((move) => Math.abs(move) > OWN_MOVE_PX)) this.#release();
    }
    clearTimeout(this.#timer);
    const { first, last } = this.#rangeWith(0);
    // Whoever leaves right after it comes back to there.
    this.#notePlace(first);
    const isPassingBy = first > this.drawn.value.last || last < this.drawn.value.first;
    if (isPassingBy) this.#timer = setTimeout(this.#look, RESTING_MS);
    else this.#look();
  };

  readonly #release = (): void => {
    this.#pinned = null;
    this.#sought = null;
  };

  readonly #look = (): void => {
    const { first, last } = this.#rangeWith(NEAR_SCREENS);
    const { drawn } = this;
    if (first < drawn.value.first || last > drawn.value.last) this.#draw();
    const visible = this.#rangeWith(0);
    this.#notePlace(visible.first);
    // Whoever hears of it asks for the place.
    if (visible.first !== this.visible.value.first || visible.last !== this.visible.value.last) {
      this.visible.set(visible);
    }
  };

  #notePlace(first: number): void {
    const row = this.#arrangement.places[first]?.row;
    if (row) this.#place = { id: row.id, offset: this.#heights.topOf(first) - this.#top };
  }

  #draw(): void {
    const { first, last } = this.#withSelected(this.#rangeWith(DRAWN_SCREENS));
    const { places, hidden } = this.#arrangement;
    const rows: DrawnRows["rows"][number][] = [];
    for (let index = first; index <= last && index < places.length; index += 1) {
      if (!hidden[index]) rows.push({ index, place: places[index] });
    }
    const above = this.#heights.topOf(first);
    const below = this.#heights.total - this.#heights.topOf(last + 1);
    this.drawn.set({ first, last, rows, above, below });
  }

  /** The browser forgets that something is selected as soon as it has left the page, and copies only what is left. */
  #withSelected({ first, last }: Range): Range {
    const selection = getSelection();
    if (!selection || selection.isCollapsed) return { first, last };
    const near = this.#rangeWith(SELECTED_SCREENS);
    const selected = [selection.anchorNode, selection.focusNode]
      .map((node) => this.#indexOfRowWith(node))
      .filter((index) => index >= near.first && index <= near.last);
    return { first: Math.min(first, ...selected), last: Math.max(last, ...selected) };
  }

  #indexOfRowWith(node: Node | null): number {
    if (!node || !this.#scroller?.contains(node)) return -1;
    const element = node instanceof Element ? node : node.parentElement;
    return Number(element?.closest<HTMLElement>("[data-index]")?.dataset.index ?? -1);
  }

  #rangeWith(screens: number): Range {
    const height = this.#scroller?.clientHeight ?? 0;
    return {
      first: this.#heights.indexAt(Math.max(0, this.#top - screens * height)),
      last: this.#heights.indexAt(this.#top + (1 + screens) * height),
    };
  }

  /** Where the reader will be once the rows are drawn. */
  get #top(): number {
    const pinned = this.#pinned;
    const index = pinned ? this.#arrangement.places.findIndex((place) => place?.row.id === pinned.id) : -1;
    if (index < 0) {
      // What is above may turn out to be far higher than estimated, and the page doesn't know yet.
      return this.#held ? this.#heights.topOf(this.#held.index) - this.#held.offset : this.#scrollTop;
    }
    // A long text may be far higher than estimated, and has to be drawn to be measured.
    return Math.min(this.#heights.topOf(index) - pinned!.offset, this.#heights.topOf(index + 1) - 1);
  }

  get #scrollTop(): number {
    return this.#scroller?.scrollTop ?? 0;
  }

  #findTopRow() {
    const index = this.#heights.indexAt(this.#scrollTop);
    return { index, offset: this.#heights.topOf(index) - this.#scrollTop };
  }

  #keepInPlace(scroller: HTMLElement, place: ReadingPlace): void {
    scrollBy(scroller, this.#distanceTo(scroller, place));
    this.#pinnedTop = scroller.scrollTop;
  }

  /** How far a block is from where it should be; 0 if it isn't drawn. */
  #distanceTo(scroller: HTMLElement, { id, offset }: ReadingPlace): number {
    const row = findRow(scroller, id);
    if (!row) return 0;
    // A long text that was opened further opens again only after it is drawn.
    return distanceOf(scroller, row) - Math.max(offset, 1 - row.getBoundingClientRect().height);
  }

  #measure(element: Element, height: number): void {
    const { index, block } = (element as HTMLElement).dataset;
    if (index === undefined || !element.isConnected) return;
    if (block) this.#measured.set(Number(block), height);
    this.#heights.set(Number(index), height);
  }
}

/** How far below the upper edge a row begins. */
const distanceOf = (scroller: HTMLElement, row: Element): number =>
  row.getBoundingClientRect().top - scroller.getBoundingClientRect().top;

function scrollBy(scroller: HTMLElement, distance: number): void {
  if (Math.abs(distance) >= 1) scroller.scrollTop += distance;
}

const findRow = (scroller: HTMLElement, id: number) => scroller.querySelector(`[data-block="${id}"]`);

/** A block may be a table or a log of many screens. Where nothing is marked any more, the reader stays where he is. */
function bringMatchIntoSight(scroller: HTMLElement, place: ReadingPlace): ReadingPlace | undefined {
  const row = findRow(scroller, place.id);
  const match = row && chooseMatch(listMatches(row))?.element;
  if (!match) return undefined;
  // Wide tables scroll by themselves.
  match.scrollIntoView({ block: "nearest", inline: "nearest" });
  const { top, bottom } = match.getBoundingClientRect();
  const { top: topOfRow } = row.getBoundingClientRect();
  const isInSight = place.offset + bottom - topOfRow <= scroller.clientHeight;
  return isInSight
    ? place
    : { ...place, offset: Math.round(scroller.clientHeight * MATCH_BELOW_EDGE - (top - topOfRow)) };
}

function listMatches(row: Element) {
  const matches: { readonly element: Element; readonly word: string; readonly start: number }[] = [];
  const walker = document.createTreeWalker(row, NodeFilter.SHOW_TEXT);
  for (let start = 0; walker.nextNode(); start += walker.currentNode.nodeValue!.length) {
    const element = walker.currentNode.parentElement?.closest("mark:not(.content-highlight)");
    if (element) matches.push({ element, word: walker.currentNode.nodeValue!, start });
  }
  return matches;
}

/** How a reader moves by himself. */
const MOVES = ["wheel", "pointerdown", "touchstart", "keydown"] as const;
