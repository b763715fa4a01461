import { setImmediate as letOthersWork } from "node:timers/promises";

/** Takes some 10 ms. Of fewer imports, the history would store each event by itself, which takes far longer. */
const ITEMS_AT_ONCE = 100;

/** Does something with each of what may be thousands. In between, the window gets its answers. */
export async function inSlices<Item>(items: Iterable<Item>, work?: (item: Item) => void): Promise<void> {
  let count = 0;
  for (const item of items) {
    work?.(item);
    count += 1;
    if (count % ITEMS_AT_ONCE === 0) await letOthersWork();
  }
}
