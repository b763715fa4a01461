import type { MessagePosition } from "./message-position.ts";
import type { HistorySource } from "./read-backwards.ts";

/**
 * A conversation up to a question that is kept already and about to be answered. An earlier attempt may have left the
 * beginning of an answer behind it.
 */
export function historyBefore(store: HistorySource, question: MessagePosition): HistorySource {
  return {
    getMessages: (threadId, page) => store.getMessages(threadId, { before: question, ...page }),
    getMessageCount: (threadId) => store.getMessageCount(threadId, question),
  };
}
