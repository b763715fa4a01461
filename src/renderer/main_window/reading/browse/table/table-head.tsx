/*
 * Draws the sticky head row of the grid and turns clicks, drags, menu choices and keys into
 * changes of sorting and columns. Sorting and filtering are reported to the caller, while order,
 * widths and visibility go straight to the table passed in. Changes of width first fix the widths
 * as they are on screen, because columns that fill spare room are wider than their stored size.
 * State of its own exists just for a drag: the column being moved and the one it is over.
 */
import {
  ArrowDown,
  ArrowLeft,
  ArrowRight,
  ArrowUp,
  ChevronsLeftRight,
  ChevronsRightLeft,
  EllipsisVertical,
  EyeOff,
  ListFilter,
} from "lucide-react";
import { type KeyboardEvent, type MouseEvent, type TouchEvent, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { UiSort } from "../../../../../../shared/data-grid/ui-records.ts";
import { cx } from "../../../primitives/cx.ts";
import { Menu, type MenuGroups } from "../../../primitives/menu.tsx";
import { blockColumn, type ColumnTable, moveColumn } from "./table-columns.ts";

interface TableHeadProps {
  readonly table: ColumnTable;
  /** That are shown, in order. */
  readonly shown: readonly string[];
  readonly height: number;
  readonly sorts: readonly UiSort[];
  readonly onSort: (sorts: readonly UiSort[]) => void;
  readonly onFilter: (field: string) => void;
  /** Down into the rows. */
  readonly onLeave: () => void;
}

/** Until a width has been chosen, these columns get the room that is left, most of it the texts. */
export const FILLING: Readonly<Record<string, string>> = {
  content: "group-data-[fitted=true]/grid:grow",
  from: "group-data-[fitted=true]/grid:grow-[0.2]",
};

/**
 * Pixels that one choice of "Wider" or "Narrower" adds or takes.
 */
const WIDTH_STEP = 40;

/** The columns' names: a click sorts, a drag moves or widens. */
export function TableHead({ table, shown, height, sorts, onSort, onFilter, onLeave }: TableHeadProps) {
  const row = useRef<HTMLDivElement>(null);
  const [dragged, setDragged] = useState<string>();
  const [target, setTarget] = useState<string>();
  // The columns are not nested, so there is one header group. The list and `order` below match the
  // drawn cells one to one, which keepWidths relies on when it pairs them by place.
  const headers = table.getHeaderGroups()[0]!.headers.filter(({ column }) => shown.includes(column.id));
  const order = headers.map(({ column }) => column.id);

  const sortBy = (field: string, isFurther: boolean) => {
    // A first click on a text column sorts ascending, a second descending, a third ascending
    // again; other kinds begin with descending.
    const current = sorts.find((sort) => sort.field === field);
    // Texts are looked for from the front, everything else from its latest.
    const first = blockColumn(field).kind === "text" ? "asc" : "desc";
    const isTurned = current?.direction === first;
    const next: UiSort = { field, direction: isTurned ? (first === "asc" ? "desc" : "asc") : first };
    // With a further sort the others stay and this one goes to the end, even if it was there
    // already: adding a again to a, b gives b, a. Otherwise it replaces them all.
    onSort(isFurther ? [...sorts.filter((sort) => sort.field !== field), next] : [next]);
  };

  /** Nothing fills the room that is left any more, once somebody decides about widths. */
  const keepWidths = (head: Element) => {
    const cells = head.querySelectorAll<HTMLElement>("[role=columnheader]");
    // Measures what is on screen rather than asking the table, whose sizes know nothing of the
    // room that a column has filled.
    const shownWidths = Object.fromEntries(order.map((id, place) => [id, cells[place]!.offsetWidth]));
    // Hidden columns keep the widths stored for them. flushSync has React render before the next
    // statement, so that code reading a column's size afterwards starts from the measured one.
    flushSync(() => table.setColumnSizing((widths) => ({ ...widths, ...shownWidths })));
  };

  const menuOf = (id: string): MenuGroups => {
    const column = table.getColumn(id)!;
    const place = order.indexOf(id);
    const { isSortable, isFilterable } = blockColumn(id);
    const widen = (by: number) => {
      keepWidths(row.current!);
      // Starts from the width just measured: a text column filling 600 pixels becomes 640, not its
      // stored size plus 40. The lower bound repeats the minSize of the columns, so 80 narrowed by
      // 40 gives 60.
      table.setColumnSizing((widths) => ({ ...widths, [id]: Math.max(60, column.getSize() + by) }));
    };
    // The neighbour is the next column shown, so one step also passes any hidden columns between
    // them. At either end there is no neighbour, which is why those entries are disabled.
    const move = (by: number) => moveColumn(table, id, order[place + by]!);
    return [
      isSortable
        ? [
            {
              label: "Sort ascending",
              icon: ArrowUp,
              // Unlike a click with Shift, the menu drops all other sorts.
              onSelect: () => onSort([{ field: id, direction: "asc" }]),
            },
            {
              label: "Sort descending",
              icon: ArrowDown,
              onSelect: () => onSort([{ field: id, direction: "desc" }]),
            },
          ]
        : [],
      isFilterable ? [{ label: "Filter", icon: ListFilter, onSelect: () => onFilter(id) }] : [],
      [
        { label: "Move left", icon: ArrowLeft, disabled: place === 0, onSelect: () => move(-1) },
        {
          label: "Move right",
          icon: ArrowRight,
          disabled: place === order.length - 1,
          onSelect: () => move(1),
        },
        { label: "Wider", icon: ChevronsLeftRight, onSelect: () => widen(WIDTH_STEP) },
        { label: "Narrower", icon: ChevronsRightLeft, onSelect: () => widen(-WIDTH_STEP) },
        {
          label: "Hide column",
          icon: EyeOff,
          disabled: order.length === 1,
          // Disabled for the last column shown, since this menu hangs on a column's head and would
          // vanish with it.
          onSelect: () => column.toggleVisibility(false),
        },
      ],
    ];
  };

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // Each column adds its name and its menu button. Names that cannot be sorted by are still
    // included, as they carry aria-disabled and not the disabled attribute.
    const stops = [...event.currentTarget.querySelectorAll<HTMLElement>("button:enabled")];
    const at = stops.indexOf(event.target as HTMLElement);
    // Keys pressed anywhere but on one of these buttons pass through untouched.
    if (at < 0) return;
    const next = { ArrowLeft: at - 1, ArrowRight: at + 1, Home: 0, End: stops.length - 1 }[event.key];
    // The place is clamped, so the arrows stop at both ends instead of wrapping round. `undefined`
    // has to be tested for, because 0 is a valid place.
    if (next !== undefined) stops[Math.max(0, Math.min(next, stops.length - 1))]!.focus();
    else if (event.key === "Escape" || (event.key === "ArrowDown" && !event.altKey)) onLeave();
    else return;
    // Reached just for keys handled above. Since this runs in the capture phase, stopping the
    // event keeps it from the button itself; Alt with the down arrow returns earlier and still
    // gets there.
    event.preventDefault();
    event.stopPropagation();
  };

  return (
    // biome-ignore lint/a11y/useSemanticElements: only some rows of the grid are there
    <div
      ref={row}
      role="row"
      tabIndex={-1}
      aria-rowindex={1}
      // Before the menus' buttons, which the arrow keys would open.
      onKeyDownCapture={onKeyDown}
      style={{ height }}
      className="sticky top-0 z-10 flex w-(--table-width) min-w-full border-b border-border-default bg-surface-1"
    >
      {headers.map((header, place) => {
        const { id } = header.column;
        const { label, isSortable, kind } = blockColumn(id);
        // A column without a sort gets no aria-sort, and the arrow chosen below is then not drawn.
        const sort = sorts.find(({ field }) => field === id);
        const Arrow = sort?.direction === "asc" ? ArrowUp : ArrowDown;
        const resize = (event: MouseEvent | TouchEvent) => {
          // Has to come before the handler, which takes the column's size at the start of the
          // drag; otherwise a column that had filled the spare room would jump to its stored
          // width.
          keepWidths(row.current!);
          header.getResizeHandler()(event);
        };
        return (
          // biome-ignore lint/a11y/useSemanticElements: only some rows of the grid are there
          <div
            key={id}
            role="columnheader"
            tabIndex={-1}
            aria-colindex={place + 1}
            aria-sort={sort ? (sort.direction === "asc" ? "ascending" : "descending") : undefined}
            onDragOver={(event) => {
              // Anything else dragged over the head, such as a file, is ignored. A drop is
              // possible only where dragover has been prevented, so the next call is what lets
              // onDrop run.
              if (dragged === undefined) return;
              event.preventDefault();
              setTarget(id);
            }}
            onDrop={() => dragged !== undefined && moveColumn(table, dragged, id)}
            style={{ width: `var(--width-${id})` }}
            className={cx(
              "group/head relative flex shrink-0 items-center text-xs font-medium text-text-secondary",
              FILLING[id],
              dragged === id && "opacity-50",
              dragged !== undefined && target === id && dragged !== id && "bg-sidebar-accent",
            )}
          >
            <button
              type="button"
              tabIndex={-1}
              draggable
              onDragStart={(event) => {
                setDragged(id);
                event.dataTransfer.effectAllowed = "move";
              }}
              onDragEnd={() => {
                // The browser sends dragend after a drop and after a cancelled drag alike, so the
                // highlighting is cleared in both cases.
                setDragged(undefined);
                setTarget(undefined);
              }}
              aria-disabled={!isSortable}
              onClick={(event) => isSortable && sortBy(id, event.shiftKey)}
              className={cx(
                "flex h-full min-w-0 flex-1 items-center gap-1 px-2.5 focus-visible:-outline-offset-2",
                isSortable && "hover:text-text-primary",
                kind === "number" && "justify-end",
              )}
            >
              <span className="truncate">{label}</span>
              {sort && <Arrow aria-hidden className="size-3.5 shrink-0 text-text-primary" />}
            </button>
            <Menu groups={menuOf(id)}>
              <button
                type="button"
                tabIndex={-1}
                aria-label={`Options of “${label}”`}
                className="mr-1.5 flex size-5 shrink-0 items-center justify-center rounded opacity-0 group-hover/head:opacity-100 hover:bg-surface-3 focus-visible:opacity-100 aria-expanded:opacity-100"
              >
                <EllipsisVertical aria-hidden className="size-3.5" />
              </button>
            </Menu>
            {/* biome-ignore lint/a11y/noStaticElementInteractions: the column's menu does the same by keyboard */}
            <div
              onMouseDown={resize}
              onTouchStart={resize}
              onDoubleClick={() => header.column.resetSize()}
              className="absolute inset-y-0 right-0 z-10 flex w-1.5 cursor-col-resize touch-none justify-end py-2 select-none"
            >
              <span
                className={cx(
                  "w-px bg-border-default group-hover/head:bg-border-strong",
                  header.column.getIsResizing() && "w-0.5! bg-focus!",
                )}
              />
            </div>
          </div>
        );
      })}
    </div>
  );
}
