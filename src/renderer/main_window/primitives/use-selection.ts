import { type KeyboardEvent, type MouseEvent, useState } from "react";
import { useStore } from "../bridge/store.ts";
import { type RowId, type SelectableRows, Selection } from "./selection.ts";

/**
 * Lets several rows of a list be selected. What people do with clicks and keys goes to `click` and `press`. Whoever wants
 * them to stay selected while the list isn't shown keeps the selection.
 */
export function useSelection<Row extends { readonly _id: RowId }>(
  rows: SelectableRows<Row>,
  kept?: Selection<Row>,
): Selection<Row> {
  const [own] = useState(() => new Selection<Row>());
  const selection = kept ?? own;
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

/** For an element around links, of which a plain click opens one. `placeOf` tells in which row something is. */
export function selectLinks<Row extends { readonly _id: RowId }>(
  selection: Selection<Row>,
  placeOf: (element: Element) => number,
) {
  const placeOfLink = (target: EventTarget) =>
    (target as Element).closest("button, input") ? -1 : placeOf(target as Element);
  return {
    onClickCapture(event: MouseEvent) {
      const place = placeOfLink(event.target);
      if (place < 0 || !selection.click(place, event)) return;
      event.preventDefault();
      event.stopPropagation();
    },
    onKeyDown(event: KeyboardEvent) {
      const place = placeOfLink(event.target);
      const to = { ArrowUp: Math.max(place - 1, 0), ArrowDown: place + 1 }[event.key];
      if (place >= 0 && selection.press(event, place, to)) event.preventDefault();
    },
  };
}
