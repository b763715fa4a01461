import type { ReactNode } from "react";
import { scaled } from "../primitives/scaled.ts";
import { SkeletonLines } from "../primitives/skeleton.tsx";
import { TileNote } from "./tile.tsx";
import { useSize } from "./use-size.ts";

interface FittingListProps<Item> {
  /** Missing until they have come. */
  readonly items: readonly Item[] | undefined;
  /** Each row has this height, with text of the usual size. */
  readonly rowPx: number;
  readonly keyOf: (item: Item) => string | number;
  /** What will be here, for as long as nothing is. */
  readonly empty: string;
  readonly children: (item: Item, index: number) => ReactNode;
}

/** As many rows as the tile has room for: it never scrolls, and no row is cut. */
export function FittingList<Item>({ items, rowPx, keyOf, empty, children }: FittingListProps<Item>) {
  const [list, { height }] = useSize<HTMLDivElement>();
  const rowHeight = scaled(rowPx);
  return (
    <div ref={list} className="flex min-h-0 flex-1 flex-col overflow-hidden">
      {!items && (
        <div className="p-2">
          <SkeletonLines />
        </div>
      )}
      {items?.length === 0 && <TileNote>{empty}</TileNote>}
      <ul>
        {items?.slice(0, Math.floor(height / rowHeight)).map((item, index) => (
          <li
            key={keyOf(item)}
            style={{ height: rowHeight }}
            className="flex items-stretch *:min-w-0 *:flex-1"
          >
            {children(item, index)}
          </li>
        ))}
      </ul>
    </div>
  );
}
