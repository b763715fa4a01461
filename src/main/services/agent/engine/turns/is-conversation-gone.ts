import type { EngineStores } from "../engine-stores.ts";

/** Whether a conversation was deleted or cleared: what is still on its way there doesn't bring it back. */
export async function isConversationGone(
  { threadManager, messageStore }: Pick<EngineStores, "threadManager" | "messageStore">,
  threadId: string,
): Promise<boolean> {
  const thread = await threadManager.get(threadId);
  // Whatever was asked last is there until somebody clears it.
  const isEmpty = async () => (await messageStore.getMessageCount(threadId)) === 0;
  return !thread || (thread.status === "archived" && (await isEmpty()));
}
