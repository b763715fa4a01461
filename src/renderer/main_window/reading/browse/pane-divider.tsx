/*
 * Keeps the list's width in one remembered store and lets a separator change it. Dragging, keys
 * and a double click end in the same setter, which rounds and limits the value, and whoever reads
 * the store is drawn again with it.
 */
import { type KeyboardEvent, type PointerEvent, useRef } from "react";
import { remembered } from "../../bridge/remembered.ts";
import { useStore } from "../../bridge/store.ts";

const NARROWEST = 240;
const WIDEST = 560;
const USUAL = 340;
const STEP = 20;

export const listWidth = remembered("browse-list-width", USUAL);

/** Changes the width of the pane before it, by dragging or by the arrow keys. */
export function PaneDivider() {
  const width = useStore(listWidth);
  // The distance between pointer and width, null while nothing is dragged. 0 is a valid distance,
  // so the move handler compares with null.
  const grip = useRef<number>(null);
  const setWidth = (next: number) => listWidth.set(Math.round(Math.min(WIDEST, Math.max(NARROWEST, next))));
  const onKeyDown = (event: KeyboardEvent) => {
    // Other keys give undefined and keep their usual effect, so Tab still moves on.
    const next = { ArrowLeft: width - STEP, ArrowRight: width + STEP, Home: NARROWEST, End: WIDEST }[
      event.key
    ];
    if (next === undefined) return;
    event.preventDefault();
    setWidth(next);
  };
  const onPointerDown = (event: PointerEvent<HTMLElement>) => {
    // With the pointer captured, moves keep arriving here even when it leaves the narrow strip.
    event.currentTarget.setPointerCapture(event.pointerId);
    // Pressed at x = 640 with a width of 340 this holds 300, so a move to x = 700 gives a width of
    // 400.
    grip.current = event.clientX - width;
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a line can't be moved
    <div
      role="separator"
      tabIndex={0}
      aria-orientation="vertical"
      aria-label="Width of the list"
      aria-valuenow={width}
      aria-valuemin={NARROWEST}
      aria-valuemax={WIDEST}
      onKeyDown={onKeyDown}
      onPointerDown={onPointerDown}
      onPointerMove={({ clientX }) => grip.current !== null && setWidth(clientX - grip.current)}
      onLostPointerCapture={() => {
        // Capture is lost on release and on a cancelled pointer alike, so either one ends the
        // drag.
        grip.current = null;
      }}
      onDoubleClick={() => setWidth(USUAL)}
      className="group relative z-20 -ml-1 w-2 shrink-0 cursor-col-resize touch-none outline-none"
    >
      <span className="absolute inset-y-0 left-1 w-px bg-border-subtle transition-colors group-hover:bg-border-strong group-focus-visible:w-0.5 group-focus-visible:bg-focus" />
    </div>
  );
}
