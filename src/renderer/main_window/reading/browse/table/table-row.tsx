/*
 * Draws one row of the table at the `top` and `height` it is given, in one of three forms. A group
 * gets a single cell across all columns, a block gets one cell per column, and a row that hasn't
 * come gets a grey bar in each column. The row holds no state: what is open, selected or active
 * comes in as props, and the active cell is only marked with an outline.
 */
import { ChevronRight } from "lucide-react";
import { memo } from "react";
import { formatCount } from "../../../formats/numbers.ts";
import { cx } from "../../../primitives/cx.ts";
import { isGroup, type TableRow } from "../block-rows.ts";
import type { BlockColumn } from "./block-columns.ts";
import { FILLING } from "./table-head.tsx";

interface TableRowProps {
  readonly id: string;
  /**
   * Counts from 0, while `aria-rowindex` counts from 1 and leaves the first place to the head:
   * index 0 is announced as row 2.
   */
  readonly index: number;
  readonly top: number;
  readonly height: number;
  /** Missing until it has come. */
  readonly row: TableRow | undefined;
  readonly columns: readonly BlockColumn[];
  /**
   * Counts from 0, so depth 0 becomes `aria-level` 1. It is announced only where `groupName` is
   * given.
   */
  readonly depth: number;
  readonly isOpen: boolean;
  readonly isSelected: boolean;
  /** The column of the cell that the keyboard acts on, if it is in this row. */
  readonly activeColumn: number | undefined;
  readonly groupName: string | undefined;
}

const CELL = "h-full shrink-0 truncate px-2.5 leading-8";

/**
 * `memo` compares props by identity, so `columns` has to stay the same array between renders, or
 * each row in sight is drawn again.
 */
export const BlockTableRow = memo(function BlockTableRow({
  id,
  index,
  top,
  height,
  row,
  ...props
}: TableRowProps) {
  const { columns, activeColumn, isSelected, isOpen } = props;
  // A missing row can't be told from a group yet, so it is drawn as a block until it comes. The
  // check for undefined has to stand first, as `isGroup` takes a row.
  const isGroupRow = row !== undefined && isGroup(row);
  return (
    // biome-ignore lint/a11y/useSemanticElements: only some rows of the grid are there
    <div
      role="row"
      tabIndex={-1}
      data-index={index}
      aria-rowindex={index + 2}
      aria-selected={isSelected}
      aria-level={props.groupName === undefined ? undefined : props.depth + 1}
      aria-expanded={isGroupRow ? isOpen : undefined}
      style={{ top, height }}
      className={cx(
        "absolute left-0 flex min-w-full border-b border-border-subtle contain-strict w-(--table-width)",
        isSelected ? "bg-sidebar-accent" : "bg-surface-0 hover:bg-surface-1",
      )}
    >
      {isGroupRow ? (
        // biome-ignore lint/a11y/useSemanticElements: only some rows of the grid are there
        <div
          role="gridcell"
          tabIndex={-1}
          id={`${id}-0`}
          aria-colspan={columns.length}
          className={cx(
            CELL,
            "flex grow items-center gap-2 font-medium",
            activeColumn !== undefined && ACTIVE,
          )}
        >
          <ChevronRight
            aria-hidden
            className={cx(
              "size-4 text-text-tertiary transition-transform duration-100",
              isOpen && "rotate-90",
            )}
          />
          {props.groupName}
          <span className="font-normal text-text-tertiary tabular-nums">{formatCount(row.count)}</span>
        </div>
      ) : (
        columns.map((column, place) => (
          // biome-ignore lint/a11y/useSemanticElements: only some rows of the grid are there
          <div
            key={column.id}
            role="gridcell"
            tabIndex={-1}
            id={`${id}-${place}`}
            data-column={place}
            aria-colindex={place + 1}
            style={{ width: `var(--width-${column.id})` }}
            className={cx(
              CELL,
              FILLING[column.id],
              column.id === "content" && row && "cursor-pointer hover:underline",
              place > 0 && "text-text-secondary",
              column.kind === "number" && "text-right tabular-nums",
              place === activeColumn && ACTIVE,
            )}
          >
            {row ? column.textOf(row) : <span className="mt-2.5 block h-2.5 w-3/5 rounded bg-surface-2" />}
          </div>
        ))
      )}
    </div>
  );
});

/**
 * Seen only while the surrounding `group/grid` element has visible focus. The negative offset
 * draws the outline inside the cell: the row's `contain-strict` would cut off what sticks out of
 * it.
 */
const ACTIVE = "group-focus-visible/grid:outline-2 -outline-offset-2 outline-focus";
