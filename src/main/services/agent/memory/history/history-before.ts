import type { MessagePosition } from "./message-position.ts";
import type { HistorySource } from "./read-backwards.ts";

/** A conversation without its latest message, such as the question that is kept already and about to be answered. */
export function historyBefore(store: HistorySource, latest: MessagePosition): HistorySource {
  return {
    getMessages: (threadId, page) => store.getMessages(threadId, { before: latest, ...page }),
    getMessageCount: async (threadId) => (await store.getMessageCount(threadId)) - 1,
  };
}
