import { setImmediate } from "node:timers/promises";
import type { FileSystemItem } from "../paths/file-system-item.ts";

type Comparison = (one: FileSystemItem, other: FileSystemItem) => number;

const names = new Intl.Collator();
const byName: Comparison = (one, other) => names.compare(one.name, other.name);
const byModified: Comparison = (one, other) => one.modifiedAt - other.modifiedAt;
const bySize: Comparison = (one, other) => one.size - other.size;
const rank = ({ type }: FileSystemItem) => (type === "directory" ? 0 : 1);

const COMPARISONS = {
  "name-asc": byName,
  "name-desc": (one, other) => byName(other, one),
  "modified-asc": byModified,
  "modified-desc": (one, other) => byModified(other, one),
  "size-asc": bySize,
  "size-desc": (one, other) => bySize(other, one),
  type: (one, other) => rank(one) - rank(other) || byName(one, other),
} satisfies Record<string, Comparison>;

export type ItemOrder = keyof typeof COMPARISONS;

const SORTED_AT_ONCE = 5000;

/** Sorts in place. A long list is sorted piece by piece, so that other work gets its turn in between. */
export async function sortItems(items: FileSystemItem[], sortBy: ItemOrder | undefined): Promise<void> {
  const compare = sortBy && COMPARISONS[sortBy];
  if (!compare) return;
  if (items.length <= SORTED_AT_ONCE) {
    items.sort(compare);
    return;
  }
  const middle = items.length >> 1;
  const left = items.slice(0, middle);
  const right = items.slice(middle);
  await sortItems(left, sortBy);
  await setImmediate();
  await sortItems(right, sortBy);
  await setImmediate();
  mergeInto(items, left, right, compare);
}

function mergeInto(
  items: FileSystemItem[],
  left: readonly FileSystemItem[],
  right: readonly FileSystemItem[],
  compare: Comparison,
): void {
  let fromLeft = 0;
  let fromRight = 0;
  for (let index = 0; index < items.length; index += 1) {
    const one = left[fromLeft];
    const other = right[fromRight];
    const takesLeft = one && (!other || compare(one, other) <= 0);
    items[index] = takesLeft ? one : other!;
    if (takesLeft) fromLeft += 1;
    else fromRight += 1;
  }
}
