import type { Virtualizer } from "@tanstack/react-virtual";
import { useEffect, useEffectEvent, useRef } from "react";
import { markSought } from "../../content/mark-sought.ts";
import { isTurnOf } from "./left-turn.ts";
import type { Turn } from "./list-turns.ts";

interface Shown {
  readonly turns: readonly Turn[];
  readonly hasOlder: boolean;
  readonly onReadOlder: () => void;
  readonly virtualizer: Virtualizer<HTMLDivElement, Element>;
}

interface Sought {
  /** A message. */
  readonly at?: string | undefined;
  /** What was searched for in it. */
  readonly q?: string | undefined;
  /** How much of its turn is above the upper edge. */
  readonly hidden?: number;
}

/** A long answer is drawn in several steps. */
const MOST_FRAMES = 60;
/** Of the height, what stands above the found text. */
const ABOVE = 0.3;

/** Leads to a message, however far back it is, and to what was searched for in it. */
export function useSoughtMessage(
  { turns, hasOlder, onReadOlder, virtualizer }: Shown,
  { at, q = "", hidden = 0 }: Sought,
): void {
  const shown = useRef<string>(undefined);
  const goToText = (index: number, frames = MOST_FRAMES) =>
    requestAnimationFrame(() => {
      const scroller = virtualizer.scrollElement;
      const turn = scroller?.querySelector(`[data-index="${index}"]`);
      const place = turn && markSought(turn, q);
      if (place) {
        const { top, height } = scroller!.getBoundingClientRect();
        const distance = place.getBoundingClientRect().top - top - ABOVE * height;
        virtualizer.scrollToOffset(scroller!.scrollTop + distance);
      } else if (frames > 0) goToText(index, frames - 1);
    });
  // The heights of the turns become known only as they are drawn.
  const goBelowTop = (index: number, frames = MOST_FRAMES / 4) =>
    requestAnimationFrame(() => {
      const { start = 0 } = virtualizer.measurementsCache[index] ?? {};
      virtualizer.scrollToOffset(start + hidden);
      if (frames > 0) goBelowTop(index, frames - 1);
    });
  const look = useEffectEvent(() => {
    const wanted = `${at} ${q}`;
    if (!at || shown.current === wanted) return;
    const index = turns.findIndex((turn) => isTurnOf(turn, at));
    if (index >= 0) {
      shown.current = wanted;
      virtualizer.scrollToIndex(index, { align: "start" });
      if (q) goToText(index);
      if (hidden) goBelowTop(index);
    } else if (hasOlder) onReadOlder();
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: each further page may hold it
  useEffect(() => look(), [at, q, turns, hasOlder]);
}
