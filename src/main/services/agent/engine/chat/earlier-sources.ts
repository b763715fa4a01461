import { CITATION_HANDLE, type CitationMap } from "../../../vault-query/citations/citation-map.ts";
import type { HistoryMessage } from "../../memory/history/checkpoints/checkpoint-summarizer.ts";
import { readBackwards } from "../../memory/history/read-backwards.ts";
import { messageContentToText } from "../../memory/history/summaries/message-content-to-text.ts";
import type { EngineStores } from "../engine-stores.ts";
import { findAnswerSources } from "../turns/find-answer-sources.ts";

// Longer ones are no numbers that a conversation comes to.
const NUMBERED = /\bS(\d{1,6})\b/g;

/** Models also name handles that nobody has given them. */
const MESSAGES_LOOKED_THROUGH = 1000;

/** The last number of a source that a model reads in what was said before, be it in a summary. */
export function findLastSourceNumber(history: readonly HistoryMessage[]): number {
  const answers = history.filter(({ role }) => role !== "user");
  const numbers = answers.flatMap(({ content }) => [...messageContentToText(content).matchAll(NUMBERED)]);
  return numbers.reduce((last, [, number]) => Math.max(last, Number(number)), 0);
}

/** Also those that are named together, as in "[S1, S2]". */
function findNamedHandles(text: string): ReadonlySet<string> {
  return new Set(text.match(/\w+/g)?.filter((word) => CITATION_HANDLE.test(word)));
}

/** What an answer cites that is not among its own sources, as the latest answers that name it have it. */
export async function findEarlierSources(
  threadId: string,
  { messageStore: store, stepJournalStore }: Pick<EngineStores, "messageStore" | "stepJournalStore">,
  answer: string,
  ownSources: CitationMap = {},
): Promise<CitationMap> {
  const named = [...findNamedHandles(answer)];
  const missing = new Set(named.filter((handle) => !Object.hasOwn(ownSources, handle)));
  const found: Record<string, CitationMap[string]> = {};
  let count = 0;
  if (missing.size === 0) return found;
  for await (const message of readBackwards({ store, threadId })) {
    const wanted = [...findNamedHandles(messageContentToText(message.content))].filter((handle) =>
      missing.has(handle),
    );
    const sources = wanted.length > 0 ? await findAnswerSources(message, stepJournalStore) : undefined;
    for (const handle of wanted) {
      const source = sources?.[handle];
      if (source && missing.delete(handle)) found[handle] = source;
    }
    count += 1;
    if (missing.size === 0 || count === MESSAGES_LOOKED_THROUGH) break;
  }
  return found;
}
