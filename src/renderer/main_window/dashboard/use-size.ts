/*
 * Measures the element to which the caller attaches the returned ref and keeps the result in
 * state, so that a change of size renders the caller again.
 */
import { type RefObject, useLayoutEffect, useRef, useState } from "react";

interface Size {
  readonly width: number;
  readonly height: number;
}

/** An element's inner size in pixels, before the first frame and whenever it changes. */
export function useSize<Target extends HTMLElement>(): [RefObject<Target | null>, Size] {
  const element = useRef<Target>(null);
  // The first render sees 0 × 0, which callers have to cope with.
  const [size, setSize] = useState<Size>({ width: 0, height: 0 });
  // A layout effect runs before the browser paints, so the measured size is in the first frame. It
  // runs once after mounting, and the element must be rendered by then.
  useLayoutEffect(() => {
    const target = element.current;
    if (!target) return;
    const measure = () => setSize({ width: target.clientWidth, height: target.clientHeight });
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(target);
    return () => observer.disconnect();
  }, []);
  return [element, size];
}
