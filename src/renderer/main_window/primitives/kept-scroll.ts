import { type RefObject, useLayoutEffect, useRef } from "react";
import { findPosition, keepPosition } from "../bridge/kept-positions.ts";

/** How far this place was scrolled when it was left, in pixels. */
export const offsetOf = (place: string): number => findPosition<number>(place) ?? 0;

export const keepOffset = (place: string, offset: number): void => keepPosition(place, offset);

/** Whoever does something below does not wait for the way back any more. */
const OWN_STEPS = ["wheel", "pointerdown", "keydown"];

/** Lets an element with one child scroll, and finds each place as it was left, as soon as its content reaches so far. */
export function useKeptScroll(place: string): RefObject<HTMLDivElement | null> {
  const scroller = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const element = scroller.current!;
    const wanted = offsetOf(place);
    let isThere = false;
    const goThere = () => {
      if (isThere) return;
      element.scrollTop = wanted;
      isThere = element.scrollTop >= wanted - 1;
    };
    const stay = () => {
      isThere = true;
    };
    const keep = () => isThere && keepOffset(place, element.scrollTop);
    goThere();
    const growth = new ResizeObserver(goThere);
    growth.observe(element.firstElementChild!);
    element.addEventListener("scroll", keep);
    for (const step of OWN_STEPS) element.addEventListener(step, stay, { passive: true });
    return () => {
      growth.disconnect();
      element.removeEventListener("scroll", keep);
      for (const step of OWN_STEPS) element.removeEventListener(step, stay);
    };
  }, [place]);
  return scroller;
}
