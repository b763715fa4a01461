/*
 * Keeps one item of a list in the tab order and moves the focus by keys. `moveFocus` finds the
 * items in the DOM and focuses one; its `onFocus` then records the key, and the next render moves
 * the tab stop there.
 */
import { type KeyboardEvent, useState } from "react";

const ITEMS = "[data-roving]";

/** One tab stop for a whole list: the arrow keys, Home and End move within it. */
export function useRovingFocus<Key>(keys: readonly Key[], preferred?: Key) {
  const [focused, setFocused] = useState<Key>();
  // A key that has left the list, say through a search, no longer counts; then the preferred one
  // or the first takes its place, so a filled list stays reachable by Tab.
  const stop = [focused, preferred].find((key) => key !== undefined && keys.includes(key)) ?? keys[0];
  return {
    itemProps: (key: Key) => ({
      "data-roving": "",
      tabIndex: key === stop ? 0 : -1,
      onFocus: () => setFocused(key),
    }),
    onKeyDown: moveFocus,
  };
}

function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const items = [...event.currentTarget.querySelectorAll<HTMLElement>(ITEMS)];
  const current = items.indexOf((event.target as HTMLElement).closest<HTMLElement>(ITEMS)!);
  const next = nextIndex(event.key, current, items);
  const item = next === undefined ? undefined : items[next];
  // Keys that lead nowhere keep their usual effect, such as the left arrow on the first item.
  if (current < 0 || !item) return;
  event.preventDefault();
  item.focus();
}

function nextIndex(key: string, current: number, items: readonly HTMLElement[]): number | undefined {
  const row = countInRow(items);
  switch (key) {
    case "ArrowDown":
      // Stops at the last item: with 8 in a row and 20 items, index 15 leads to 19, not 23.
      return Math.min(current + row, items.length - 1);
    case "ArrowUp":
      return Math.max(current - row, 0);
    case "ArrowRight":
      return row > 1 ? current + 1 : undefined;
    case "ArrowLeft":
      return row > 1 ? current - 1 : undefined;
    case "Home":
      return 0;
    case "End":
      return items.length - 1;
  }
  return undefined;
}

/** More than one in a grid, however wide the window makes it. */
function countInRow(items: readonly HTMLElement[]): number {
  const topOf = (item: HTMLElement) => item.getBoundingClientRect().top;
  // The first item with another top begins the second row, so its index is the row's length. If
  // all share one top, the row is the whole list.
  const below = items.findIndex((item) => topOf(item) !== topOf(items[0]!));
  return Math.max(1, below < 0 ? items.length : below);
}
