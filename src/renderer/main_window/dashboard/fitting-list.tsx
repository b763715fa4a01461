import type { ReactNode } from "react";
import { useSize } from "./use-size.ts";

interface FittingListProps<Item> {
  readonly items: readonly Item[];
  /** Each row has this height. */
  readonly rowPx: number;
  readonly keyOf: (item: Item) => string | number;
  readonly children: (item: Item, index: number) => ReactNode;
}

/** As many rows as the tile has room for: it never scrolls, and no row is cut. */
export function FittingList<Item>({ items, rowPx, keyOf, children }: FittingListProps<Item>) {
  const [list, { height }] = useSize<HTMLUListElement>();
  return (
    <ul ref={list} className="min-h-0 flex-1 overflow-hidden">
      {items.slice(0, Math.floor(height / rowPx)).map((item, index) => (
        <li key={keyOf(item)} style={{ height: rowPx }} className="flex items-stretch *:min-w-0 *:flex-1">
          {children(item, index)}
        </li>
      ))}
    </ul>
  );
}
