import { setImmediate } from "node:timers/promises";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { MAX_SELECTED_BLOCKS } from "./hydration/apply-block-hydration-policy.ts";
import { loadBlocksForHydration } from "./hydration/load-blocks-for-hydration.ts";
import { readWholeText } from "./hydration/read-whole-text.ts";

export interface TextMeasure {
  /** How it begins. */
  readonly title: string;
  readonly length: number;
}

const TITLE_LENGTH = 100;

/** How much there is to read of each block. Others have their turn in between. */
export async function measureTexts(
  connect: () => QueryConnection,
  blockIds: readonly number[],
): Promise<Map<number, TextMeasure>> {
  const blocks = [...loadBlocksForHydration(connect(), blockIds).values()].slice(0, MAX_SELECTED_BLOCKS);
  const measures = new Map<number, TextMeasure>();
  for (const block of blocks) {
    const { text } = readWholeText(connect(), block);
    measures.set(block.id, {
      title: text.trim().slice(0, TITLE_LENGTH).split("\n", 1)[0]!,
      length: text.length,
    });
    await setImmediate();
  }
  return measures;
}
