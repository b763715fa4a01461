import { setImmediate } from "node:timers/promises";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { MAX_SELECTED_BLOCKS } from "./hydration/apply-block-hydration-policy.ts";
import { loadBlocksForHydration } from "./hydration/load-blocks-for-hydration.ts";
import { readWholeText } from "./hydration/read-whole-text.ts";

/** How many characters there are to read of each block. Others have their turn in between. */
export async function measureTexts(
  connect: () => QueryConnection,
  blockIds: readonly number[],
): Promise<number[]> {
  const blocks = [...loadBlocksForHydration(connect(), blockIds).values()].slice(0, MAX_SELECTED_BLOCKS);
  const lengths: number[] = [];
  for (const block of blocks) {
    lengths.push(readWholeText(connect(), block).text.length);
    await setImmediate();
  }
  return lengths;
}
