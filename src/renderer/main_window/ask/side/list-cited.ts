import type { HistoryMessage } from "../../../../../shared/agent/agent-threads.ts";

export interface CitedEntry {
  readonly title: string;
  /** Where it opens: the place that was cited first. */
  readonly blockId: string;
  /** How many answers rest on it. */
  readonly answerCount: number;
}

/** What the answers cite, the most used first. Several places of one document have its name. */
export function listCited(messages: readonly HistoryMessage[]): readonly CitedEntry[] {
  const found = new Map<string, CitedEntry>();
  for (const { sources = {} } of messages) {
    const ofAnswer = new Map(
      Object.values(sources).map((source) => [source.title ?? source.blockId, source]),
    );
    for (const [name, { title = "Entry without a title", blockId }] of ofAnswer) {
      const known = found.get(name) ?? { title, blockId, answerCount: 0 };
      found.set(name, { ...known, answerCount: known.answerCount + 1 });
    }
  }
  return [...found.values()].sort((one, other) => other.answerCount - one.answerCount);
}
