import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { Store } from "../../bridge/store.ts";
import type { RowLayout } from "./row-layout.ts";
import { ScrollScale } from "./scroll-scale.ts";

/** Rows that are there although they aren't in sight yet. */
const MARGIN_ROWS = 12;
/** So many rows come into the window at a time, rather than each by itself. */
const STEP_ROWS = 4;

/** What stands at the upper edge, and how much of it is hidden. */
export interface RowPlace {
  readonly index: number;
  readonly hidden: number;
}

export interface RowWindow {
  readonly scroller: RefObject<HTMLDivElement | null>;
  readonly first: number;
  readonly last: number;
  /** Of the element that holds the rows. */
  readonly height: number;
  /** Within that element. */
  topOf(index: number): number;
  /** Brings a row into sight, by moving as little as possible or to the middle. */
  show(index: number, align?: "nearest" | "center" | "start"): void;
  /** Rows that fit into the window. */
  pageRows(): number;
}

interface WindowedList {
  /** What stands at the upper edge: it stays there when rows above come or go. */
  readonly place: Store<RowPlace>;
  /** Counts by how many rows what is in sight has moved down within the list. */
  readonly moved: number;
}

/** The part of a long list that has to be drawn. `above` is the height of what sticks to the upper edge. */
export function useRowWindow(layout: RowLayout, { place, moved }: WindowedList, above: number): RowWindow {
  const scroller = useRef<HTMLDivElement>(null);
  const scale = useRef<ScrollScale>(null);
  scale.current ??= new ScrollScale();
  const lastMoved = useRef(moved);
  const latest = useRef(layout);
  const [view, setView] = useState(() => ({
    first: place.value.index,
    last: place.value.index + 40,
    shift: 0,
  }));

  const update = () => {
    const { top, shift } = scale.current!;
    const { current: rows } = latest;
    const element = scroller.current!;
    const index = rows.indexAt(top);
    place.set({ index, hidden: top - rows.topOf(index) });
    const first = Math.max(0, Math.floor((index - MARGIN_ROWS) / STEP_ROWS) * STEP_ROWS);
    const end = rows.indexAt(top + element.clientHeight - above) + MARGIN_ROWS;
    const last = Math.min(rows.count - 1, Math.ceil(end / STEP_ROWS) * STEP_ROWS);
    setView((view) =>
      view.first === first && view.last === last && view.shift === shift ? view : { first, last, shift },
    );
  };

  const moveTo = (top: number) => {
    const elementTop = scale.current!.moveTo(top);
    const element = scroller.current!;
    if (Math.abs(element.scrollTop - elementTop) >= 1) element.scrollTop = elementTop;
    update();
  };

  // Before the browser paints, so that nobody sees the rows jump.
  // biome-ignore lint/correctness/useExhaustiveDependencies: both functions read what is current
  useLayoutEffect(() => {
    const element = scroller.current!;
    latest.current = layout;
    const { index, hidden } = place.value;
    const isAtTop = index === 0 && hidden === 0 && moved === lastMoved.current;
    const indexNow = Math.max(0, index + moved - lastMoved.current);
    lastMoved.current = moved;
    scale.current!.resize(layout.height, element.clientHeight - above);
    moveTo(isAtTop ? 0 : layout.topOf(indexNow) + hidden);
  }, [layout, moved, above, place]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the functions read what is current
  useLayoutEffect(() => {
    const element = scroller.current!;
    const follow = () => {
      const isRight = scale.current!.follow(element.scrollTop);
      // Drawn with the same frame that shows the new scroll position.
      flushSync(isRight ? update : () => moveTo(scale.current!.top));
    };
    const settle = () => moveTo(scale.current!.top);
    const resize = () => {
      scale.current!.resize(latest.current.height, element.clientHeight - above);
      settle();
    };
    const observer = new ResizeObserver(resize);
    observer.observe(element);
    element.addEventListener("scroll", follow, { passive: true });
    element.addEventListener("scrollend", settle);
    return () => {
      observer.disconnect();
      element.removeEventListener("scroll", follow);
      element.removeEventListener("scrollend", settle);
    };
  }, [above, place]);

  const show = (index: number, align: "nearest" | "center" | "start" = "nearest") => {
    const { current: rows } = latest;
    const room = scroller.current!.clientHeight - above;
    const bottom = rows.topOf(index + 1);
    const top = bottom - rows.rowHeight;
    const { top: current } = scale.current!;
    if (align === "start") return moveTo(rows.topOf(index));
    if (align === "center") return moveTo(top - (room - rows.rowHeight) / 2);
    if (top < current) moveTo(rows.topOf(index));
    else if (bottom > current + room) moveTo(bottom - room);
  };

  return {
    ...{ scroller, show },
    ...{ first: view.first, last: Math.min(view.last, layout.count - 1) },
    height: ScrollScale.elementHeight(layout.height),
    topOf: (index) => layout.topOf(index) - view.shift,
    pageRows: () => Math.max(1, Math.floor((scroller.current!.clientHeight - above) / layout.rowHeight) - 1),
  };
}
