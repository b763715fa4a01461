import { Fragment, type ReactNode, useEffect, useRef } from "react";
import { useStore } from "../../bridge/store.ts";
import type { RowId } from "./paged-rows.ts";
import type { PlacedRow, RowTree } from "./row-tree.ts";
import { listDrawn, type RowWindow } from "./row-window.ts";
import { useRowChanges, versionOf } from "./use-row-changes.ts";

interface DrawnRow<Row> {
  readonly index: number;
  readonly top: number;
  /** Of what stands above the row and belongs to it. */
  readonly headingHeight: number;
  readonly placed: PlacedRow<Row>;
}

interface DrawnRowsProps<Row extends { readonly _id: RowId }> {
  readonly tree: RowTree<Row>;
  readonly window: RowWindow;
  readonly children: (row: DrawnRow<Row>) => ReactNode;
}

/** The rows near the visible part of a list. Scrolling redraws nothing else. */
export function DrawnRows<Row extends { readonly _id: RowId }>({
  tree,
  window,
  children,
}: DrawnRowsProps<Row>) {
  const drawn = useStore(window.drawn);
  useRowChanges(tree, versionOf);
  const { first, last, shift, layout, isMoving } = drawn;
  const isPassingBy = isMoving && !tree.hasAny(first, last);
  useEffect(() => {
    const timer = setTimeout(() => void tree.want(first, last), isPassingBy ? PASSING_MS : 0);
    return () => clearTimeout(timer);
  }, [tree, first, last, isPassingBy]);
  const rows = useRef<ReactNode>(null);
  if (!isPassingBy) {
    rows.current = listDrawn(drawn).map(({ index, slot }) => {
      const placed = tree.at(index);
      if (!placed) return null;
      const start = layout.topOf(index);
      const headingHeight = layout.bodyOf(index) - start;
      return <Fragment key={slot}>{children({ index, placed, headingHeight, top: start - shift })}</Fragment>;
    });
  }
  return (
    <>
      <RowsToCome rowHeight={layout.rowHeight} shift={shift} />
      <div style={{ display: isPassingBy ? "none" : "contents" }}>{rows.current}</div>
      {/* Nothing reacts to a pointer under which it only passes by. */}
      <div className="absolute inset-0" style={{ display: isMoving ? "block" : "none" }} />
    </>
  );
}

/** What is in sight for a frame or two isn't worth being fetched. */
const PASSING_MS = 30;

interface RowsToComeProps {
  readonly rowHeight: number;
  readonly shift: number;
}

/**
 * Looks like rows that haven't come, all the way down. The browser scrolls sooner than anything can be drawn, and shows
 * this meanwhile.
 */
function RowsToCome({ rowHeight, shift }: RowsToComeProps) {
  const bar = `transparent ${rowHeight / 2 - 5}px, var(--surface-2) 0 ${rowHeight / 2 + 5}px, transparent 0`;
  return (
    <div
      className="absolute inset-y-0 left-0 w-3/5"
      style={{
        backgroundImage: `linear-gradient(${bar})`,
        backgroundSize: `45% ${rowHeight}px`,
        backgroundRepeat: "repeat-y",
        backgroundPosition: `16px ${-(shift % rowHeight)}px`,
      }}
    />
  );
}
