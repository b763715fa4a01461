/*
 * Keeps the order, visibility and widths of the columns in a remembered store and hands them to a
 * table instance as its state. Changes travel in a circle: a setter of the table calls one of the
 * handlers, the handler writes to the store, and the store's new value reaches the table on the
 * next render. Other code should therefore change columns through the table or resetColumns rather
 * than keep a copy of its own.
 */
import {
  columnOrderingFeature,
  columnResizingFeature,
  columnSizingFeature,
  columnVisibilityFeature,
  tableFeatures,
  useTable,
} from "@tanstack/react-table";
import type { UiBlock } from "../../../../../../shared/data-grid/ui-block.ts";
import { remembered } from "../../../bridge/remembered.ts";
import { useStore } from "../../../bridge/store.ts";
import { scaled } from "../../../primitives/scaled.ts";
import { BLOCK_COLUMNS, type BlockColumn } from "./block-columns.ts";

interface ColumnChoices {
  readonly order: string[];
  readonly visibility: Record<string, boolean>;
  readonly widths: Record<string, number>;
}

const features = tableFeatures({
  columnOrderingFeature,
  columnVisibilityFeature,
  columnSizingFeature,
  columnResizingFeature,
});

const USUAL: ColumnChoices = {
  order: BLOCK_COLUMNS.map(({ id }) => id),
  visibility: Object.fromEntries(BLOCK_COLUMNS.map(({ id, isHiddenAtFirst }) => [id, !isHiddenAtFirst])),
  widths: {},
};

const columnChoices = remembered("browse-table-columns", USUAL);

const columns = BLOCK_COLUMNS.map(({ id, width }) => ({
  id,
  size: scaled(width),
  minSize: 60,
  maxSize: 1200,
  // There are no rows in this table, so no cell value is ever read through it.
  accessorFn: () => null,
}));

// The rows come by pages and are drawn by themselves: the table only arranges the columns.
const NO_ROWS: UiBlock[] = [];

/**
 * The table reports a change either as the new value or as a function of the old one; both end up
 * as a plain value for the store.
 */
const apply = <Value>(change: Value | ((value: Value) => Value), value: Value): Value =>
  typeof change === "function" ? (change as (value: Value) => Value)(value) : change;

/** Which columns there are, in which order and how wide. The user's choices are remembered. */
export function useTableColumns() {
  const { order, visibility, widths } = useStore(columnChoices);
  const table = useTable({
    features,
    columns,
    data: NO_ROWS,
    columnResizeMode: "onChange",
    state: { columnOrder: withNewColumns(order), columnVisibility: visibility, columnSizing: widths },
    // The change is applied to the completed order, the same one the table was given, so new
    // columns enter the store with it. If the usual order is a, b, c and c, a is stored, b goes
    // behind a and the result is c, a, b. A new first column has no predecessor and goes to the
    // front.
    onColumnOrderChange: (change) =>
      columnChoices.set((choices) => ({ ...choices, order: apply(change, withNewColumns(choices.order)) })),
    onColumnVisibilityChange: (change) =>
      columnChoices.set((choices) => ({ ...choices, visibility: apply(change, choices.visibility) })),
    // With the resize mode "onChange" this runs during the drag, not just when it ends.
    onColumnSizingChange: (change) =>
      columnChoices.set((choices) => ({ ...choices, widths: apply(change, choices.widths) })),
  });
  return table;
}

/** Columns that are newer than somebody's order stand behind those that they usually follow. */
const withNewColumns = (order: readonly string[]): string[] =>
  USUAL.order.reduce(
    (known, id, place) =>
      known.includes(id) ? known : known.toSpliced(known.indexOf(USUAL.order[place - 1]!) + 1, 0, id),
    [...order],
  );

export type ColumnTable = ReturnType<typeof useTableColumns>;

export const resetColumns = (): void => columnChoices.set(USUAL);

export const blockColumn = (id: string): BlockColumn => BLOCK_COLUMNS.find((column) => column.id === id)!;

/** Puts a column where another stands. */
export function moveColumn(table: ColumnTable, id: string, target: string): void {
  // Hidden columns are part of this list, so they keep their place in the stored order.
  const order = table.getAllLeafColumns().map((column) => column.id);
  // The place is taken before the column is removed, so it lands where the target stood in either
  // direction: in a, b, c, moving a to c gives b, c, a, and moving c to a gives c, a, b.
  const place = order.indexOf(target);
  if (id === target || place < 0) return;
  table.setColumnOrder(order.filter((other) => other !== id).toSpliced(place, 0, id));
}
