import { type RefObject, useState } from "react";
import type { RowId } from "./paged-rows.ts";
import type { RowTree } from "./row-tree.ts";

/** A row that stays the same one when others come or go. */
export interface KeptRow {
  /** -1 for none. */
  readonly index: number;
  /** Unknown as long as the row hasn't come. */
  readonly id: RowId | undefined;
}

export const NO_ROW: KeptRow = { index: -1, id: undefined };

/** Where the kept row stands now, and how to keep another. */
export function useActiveRow<Row extends { readonly _id: RowId }>(
  tree: RowTree<Row>,
  kept: RefObject<KeptRow>,
) {
  const [, redraw] = useState(0);
  const { index, id } = kept.current;
  const isThere = id === undefined || tree.at(index)?.row?._id === id;
  const indexNow = isThere ? index : (tree.indexOf(id) ?? index);
  const keep = (next: number) => {
    kept.current = { index: next, id: tree.at(next)?.row?._id };
    redraw((count) => count + 1);
  };
  return [Math.min(indexNow, tree.count - 1), keep] as const;
}
