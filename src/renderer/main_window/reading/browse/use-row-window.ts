import { useLayoutEffect, useMemo } from "react";
import type { Store } from "../../bridge/store.ts";
import type { RowLayout } from "./row-layout.ts";
import { type RowPlace, RowWindow, type WindowEdge } from "./row-window.ts";

interface WindowedList {
  readonly place: Store<RowPlace>;
  readonly moved: number;
}

/** The window of one list. What scrolls redraws only the component that follows its `drawn`. */
export function useRowWindow(layout: RowLayout, { place, moved }: WindowedList, edge: WindowEdge): RowWindow {
  // biome-ignore lint/correctness/useExhaustiveDependencies: it begins at the place, and is told what moves later
  const window = useMemo(() => new RowWindow(place, moved), [place]);
  // Before the browser paints, so that nobody sees the rows jump.
  useLayoutEffect(() => window.arrange(layout, moved, edge), [window, layout, moved, edge]);
  return window;
}
