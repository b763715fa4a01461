import { useState } from "react";
import type { RowId } from "./paged-rows.ts";
import type { ShownList } from "./use-row-tree.ts";

/** The row that the keyboard acts on. It stays the same one when rows come or go. */
export function useActiveRow<Row extends { readonly _id: RowId }>({ tree, active }: ShownList<Row>) {
  const [, redraw] = useState(0);
  const { index, id } = active.current ?? { index: -1, id: undefined };
  const isThere = id === undefined || tree.at(index)?.row?._id === id;
  const indexNow = isThere ? index : (tree.indexOf(id) ?? index);
  const setActive = (next: number) => {
    active.current = { index: next, id: tree.at(next)?.row?._id };
    redraw((count) => count + 1);
  };
  return [Math.min(indexNow, tree.count - 1), setActive] as const;
}
