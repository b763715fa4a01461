import type { HistoryMessage } from "../../../../../shared/agent/agent-threads.ts";
import { entryOf } from "../../../../../shared/agent/list-cited-entries.ts";

export interface CitedEntry {
  readonly title: string;
  /** Where it opens: the place that was cited first. */
  readonly blockId: string;
  /** How many answers rest on it. */
  readonly answerCount: number;
}

/** What the answers cite, the most used first. */
export function listCited(messages: readonly HistoryMessage[]): readonly CitedEntry[] {
  const found = new Map<unknown, CitedEntry>();
  for (const { sources = {} } of messages) {
    const ofAnswer = new Map(Object.values(sources).map((source) => [entryOf(source), source]));
    for (const [entry, { title = "Entry without a title", blockId }] of ofAnswer) {
      const known = found.get(entry) ?? { title, blockId, answerCount: 0 };
      found.set(entry, { ...known, answerCount: known.answerCount + 1 });
    }
  }
  return [...found.values()].sort((one, other) => other.answerCount - one.answerCount);
}
