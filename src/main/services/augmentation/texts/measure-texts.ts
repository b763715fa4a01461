import { setImmediate } from "node:timers/promises";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { estimateTokens } from "../../../libs/estimate-tokens.ts";
import { UTILITY_TASKS } from "../../local-models/utility/utility-tasks.ts";
import type { AugmentationDescriptor } from "./augment-actions.ts";
import { MAX_SELECTED_BLOCKS } from "./hydration/apply-block-hydration-policy.ts";
import { loadBlocksForHydration } from "./hydration/load-blocks-for-hydration.ts";
import { readWholeText } from "./hydration/read-whole-text.ts";

export interface TextMeasure {
  /** How it begins. */
  readonly title: string;
  readonly length: number;
  readonly tokens: number;
}

export interface Reading {
  readonly chars: number;
  readonly tokens: number;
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
      tokens: estimateTokens(text),
    });
    await setImmediate();
  }
  return measures;
}

/** How much of the texts is read: for summaries, only the beginning of long ones. */
export function sumUpReading(
  { task }: Pick<AugmentationDescriptor, "task">,
  measures: Iterable<Pick<TextMeasure, "length" | "tokens">>,
): Reading {
  const most = task === "summarize" ? UTILITY_TASKS.summarize.maxInputChars : Number.POSITIVE_INFINITY;
  const sum = { chars: 0, tokens: 0 };
  for (const { length, tokens } of measures) {
    sum.chars += Math.min(length, most);
    sum.tokens += Math.ceil(tokens * Math.min(1, most / length));
  }
  return sum;
}
