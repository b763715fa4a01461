import { useState } from "react";
import { useStore } from "../bridge/store.ts";
import { type RowId, type SelectableRows, Selection } from "./selection.ts";

/** Lets several rows of a list be selected. What people do with clicks and keys goes to `click` and `press`. */
export function useSelection<Row extends { readonly _id: RowId }>(rows: SelectableRows<Row>): Selection<Row> {
  const [selection] = useState(() => new Selection<Row>());
  selection.follow(rows);
  useStore(selection.changes);
  return selection;
}

/** The rows of a list that is here as a whole. Those that can't be selected are undefined. */
export function selectableRows<Row extends { readonly _id: RowId }>(
  rows: readonly (Row | undefined)[],
): SelectableRows<Row> {
  let places: ReadonlyMap<RowId, number> | undefined;
  return {
    count: rows.length,
    at: (index) => rows[index],
    indexOf: (id) => {
      places ??= new Map(rows.flatMap((row, index) => (row ? [[row._id, index]] : [])));
      return places.get(id);
    },
  };
}
