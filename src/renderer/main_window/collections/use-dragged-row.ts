/*
 * Tracks a row being dragged from the press on its grip to its release and reports the move once,
 * at the end. Pointer events and a loop that runs each frame both update the target place, since
 * the list can scroll under a pointer that rests. The caller spreads the listeners on an element
 * around the rows, and each row needs a `data-index`.
 */
import type { Virtualizer } from "@tanstack/react-virtual";
import { type PointerEvent, type RefObject, useEffect, useRef, useState } from "react";

/** So near to an edge the list scrolls, in pixels. */
const EDGE = 48;
const FASTEST_STEP = 18;

interface Drag {
  readonly from: number;
  /** The row before which it would be put. */
  readonly before: number;
}

interface DraggedRowOptions {
  readonly scroller: RefObject<HTMLDivElement | null>;
  readonly rows: Virtualizer<HTMLDivElement, Element>;
  /** Of the rows that have an order. They come first. */
  readonly count: number;
  readonly onMove: (from: number, to: number) => void;
}

/** Lets rows be dragged to another place by whatever is marked with `data-grip`. The list scrolls along. */
export function useDraggedRow({ scroller, rows, count, onMove }: DraggedRowOptions) {
  const [drag, setDrag] = useState<Drag | null>(null);
  // A ref, because the frame loop needs the latest position and a new one alone need not cause a
  // render.
  const pointerY = useRef(0);
  const isDragging = drag !== null;

  // Turns the pointer's height in the window into one within the scrolled content. In a row with
  // index 4 that starts at 200 and is 50 high, offset 220 gives 4 and offset 230 gives 5. The cap
  // keeps the place among the ordered rows.
  const placeOfPointer = () => {
    const element = scroller.current!;
    const offset = pointerY.current - element.getBoundingClientRect().top + element.scrollTop;
    const row = rows.getVirtualItemForOffset(offset);
    if (!row) return 0;
    return Math.min(count, row.index + Number(offset > row.start + row.size / 2));
  };
  const follow = () => setDrag((current) => current && { ...current, before: placeOfPointer() });

  // Replaced in each render, so that the loop, which is started once per drag, calls the version
  // with the current rows and count.
  const scrollAlong = useRef(() => {});
  scrollAlong.current = () => {
    const { top, bottom } = scroller.current!.getBoundingClientRect();
    // Negative near the top, positive near the bottom, zero between. With the top at 100, a
    // pointer at 118 gives -30 and so a step of -10 pixels per frame.
    const beyond = Math.min(0, pointerY.current - top - EDGE) + Math.max(0, pointerY.current - bottom + EDGE);
    if (beyond === 0) return;
    scroller.current!.scrollTop += Math.max(-FASTEST_STEP, Math.min(FASTEST_STEP, beyond / 3));
    follow();
  };
  useEffect(() => {
    if (!isDragging) return;
    let frame = requestAnimationFrame(function step() {
      scrollAlong.current();
      frame = requestAnimationFrame(step);
    });
    // Listens in the capture phase, so that Escape ends the drag before handlers further in see
    // the key.
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== "Escape") return;
      event.stopPropagation();
      setDrag(null);
    };
    window.addEventListener("keydown", onKeyDown, true);
    return () => {
      cancelAnimationFrame(frame);
      window.removeEventListener("keydown", onKeyDown, true);
    };
  }, [isDragging]);

  return {
    drag,
    listeners: {
      onPointerDown: (event: PointerEvent<HTMLElement>) => {
        const grip = (event.target as Element).closest("[data-grip]");
        if (!grip || event.button !== 0) return;
        const from = Number(grip.closest<HTMLElement>("[data-index]")!.dataset.index);
        // Moves and the release keep arriving here even when the pointer leaves the list.
        event.currentTarget.setPointerCapture(event.pointerId);
        pointerY.current = event.clientY;
        setDrag({ from, before: from });
      },
      onPointerMove: ({ clientY }: PointerEvent) => {
        pointerY.current = clientY;
        if (isDragging) follow();
      },
      onPointerUp: () => {
        if (!drag) return;
        // Taking the row out moves those after it up by one. From 2 to before 5 ends at 4, and
        // before 2 or before 3 both mean that it stays.
        const to = drag.before > drag.from ? drag.before - 1 : drag.before;
        setDrag(null);
        if (to !== drag.from) onMove(drag.from, to);
      },
      onPointerCancel: () => setDrag(null),
    },
  };
}
