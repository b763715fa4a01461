import { useCallback, useSyncExternalStore } from "react";
import type { RowId } from "./paged-rows.ts";
import type { RowTree } from "./row-tree.ts";

/**
 * Follows what is read off a list. Rows that come while one scrolls are drawn with the next frame: in between, they
 * would cost the browser a layout more.
 */
export function useRowChanges<Row extends { readonly _id: RowId }, Value extends string | number>(
  tree: RowTree<Row>,
  read: (tree: RowTree<Row>) => Value,
): Value {
  const subscribe = useCallback(
    (listener: () => void) => {
      let frame = 0;
      const unsubscribe = tree.subscribe(() => {
        cancelAnimationFrame(frame);
        frame = requestAnimationFrame(listener);
      });
      return () => {
        cancelAnimationFrame(frame);
        unsubscribe();
      };
    },
    [tree],
  );
  return useSyncExternalStore(subscribe, () => read(tree));
}

export const versionOf = ({ version }: { readonly version: number }): number => version;
