import { setImmediate } from "node:timers/promises";
import type { AgentMessage } from "../messages/agent-message.ts";
import type { MessageStore } from "../messages/message-store.ts";
import type { MessagePosition } from "./message-position.ts";

export type HistorySource = Pick<MessageStore, "getMessages" | "getMessageCount">;

export interface BackwardReading {
  readonly store: Pick<HistorySource, "getMessages">;
  readonly threadId: string;
  readonly before?: MessagePosition | undefined;
  readonly pageSize?: number | undefined;
}

const DEFAULT_PAGE_SIZE = 50;

/** The messages of a conversation, the newest first. No more pages are read than are used. */
export async function* readBackwards({
  store,
  threadId,
  before,
  pageSize = DEFAULT_PAGE_SIZE,
}: BackwardReading): AsyncGenerator<AgentMessage> {
  const limit = Math.max(1, Math.floor(pageSize));
  let cursor = before;
  while (true) {
    const page = await store.getMessages(threadId, { limit, ...(cursor && { before: cursor }) });
    yield* page.toReversed();
    cursor = page[0];
    if (!cursor || page.length < limit) return;
    // A long conversation must not hold up the window.
    await setImmediate();
  }
}
