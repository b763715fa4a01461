import { setImmediate } from "node:timers/promises";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { estimateTokens } from "../../../libs/estimate-tokens.ts";
import { UTILITY_TASKS } from "../../local-models/utility/utility-tasks.ts";
import type { AugmentationDescriptor } from "./augment-actions.ts";
import { CONTENT_CHAR_BUDGET, MAX_SELECTED_BLOCKS } from "./hydration/apply-block-hydration-policy.ts";
import { loadBlocksForHydration } from "./hydration/load-blocks-for-hydration.ts";
import { readWholeText } from "./hydration/read-whole-text.ts";

export interface TextMeasure {
  /** How it begins. */
  readonly title: string;
  readonly length: number;
  readonly tokens: number;
  /** There may be more. */
  readonly isCut: boolean;
}

export interface Reading {
  readonly chars: number;
  readonly tokens: number;
}

const TITLE_LENGTH = 100;

/** How much there is to read of each block, in the order in which they are read. Others have their turn in between. */
export async function measureTexts(
  connect: () => QueryConnection,
  blockIds: readonly number[],
): Promise<Map<number, TextMeasure>> {
  const blocks = loadBlocksForHydration(connect(), blockIds);
  const read = blockIds.filter((id) => blocks.has(id)).slice(0, MAX_SELECTED_BLOCKS);
  const measures = new Map<number, TextMeasure>();
  for (const id of new Set(read)) {
    const { text, isCut } = readWholeText(connect(), { id });
    measures.set(id, {
      title: text.trim().slice(0, TITLE_LENGTH).split("\n", 1)[0]!,
      length: text.length,
      tokens: estimateTokens(text),
      isCut,
    });
    await setImmediate();
  }
  return measures;
}

/** Without those for which there is no room left beside the ones before. Of a translation, nothing may be missing. */
export function leaveOutUnread(
  { task }: Pick<AugmentationDescriptor, "task">,
  measures: ReadonlyMap<number, TextMeasure>,
): ReadonlyMap<number, TextMeasure> {
  let left = CONTENT_CHAR_BUDGET;
  const read = [...measures].filter(([, { length, isCut }]) => {
    const isRead = task === "summarize" ? left > 0 : !isCut && length <= left;
    left -= task === "summarize" ? Math.min(length, UTILITY_TASKS.summarize.maxInputChars) : length;
    return isRead;
  });
  return new Map(read);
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
