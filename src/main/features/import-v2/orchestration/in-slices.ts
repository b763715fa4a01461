import { setImmediate as letOthersWork } from "node:timers/promises";

const SLICE_MS = 10;

/** Does something with each of what may be thousands. In between, the window gets its answers. */
export async function inSlices<Item>(items: Iterable<Item>, work?: (item: Item) => void): Promise<void> {
  let endsAt = performance.now() + SLICE_MS;
  for (const item of items) {
    work?.(item);
    if (performance.now() < endsAt) continue;
    await letOthersWork();
    endsAt = performance.now() + SLICE_MS;
  }
}
