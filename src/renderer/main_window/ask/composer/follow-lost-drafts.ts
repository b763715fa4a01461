import { AgentEventType } from "../../../../../shared/agent/agent-event-type.ts";
import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { VaultIpcChannel } from "../../../../../shared/channels/vault.ts";
import { ask } from "../../bridge/ask.ts";
import { bridge } from "../../bridge/bridge.ts";
import type { PushedEvent } from "../../bridge/use-pushed.ts";
import { writeLog } from "../../bridge/write-log.ts";
import { accountQuery } from "../../queries/account.ts";
import { queryClient } from "../../queries/query-client.ts";
import { markRead, unreadThreads } from "../live/unread.ts";
import { draftKey, draftOf, forgetDraft, listDraftKeys } from "./draft.ts";
import { dropFilesExcept } from "./kept-files.ts";

/** The first screen has all it needs by then. */
const AFTER_START_MS = 5000;

/** What was written for a conversation goes with it, wherever it was deleted, and so does the note that it has news. */
export function followLostDrafts(): void {
  bridge.on<PushedEvent<{ readonly threadId?: string }>>(AgentEventType.MEMORY_CLEARED, ({ data }) => {
    if (!data.threadId) return void forgetLostDrafts();
    forgetDraft(data.threadId);
    markRead(data.threadId);
  });
  // Data may have been cleared while no window was open.
  setTimeout(() => void forgetLostDrafts(), AFTER_START_MS);
}

async function forgetLostDrafts(): Promise<void> {
  try {
    const keys = listDraftKeys();
    const places = keys.length > 0 ? await listNewConversations() : [];
    for (const key of keys) {
      const isThere = places.includes(key) || (await findThread(key)) !== null;
      if (!isThere) forgetDraft(key);
    }
    for (const threadId of unreadThreads.value) if (!(await findThread(threadId))) markRead(threadId);
    const attached = listDraftKeys().flatMap((key) => draftOf(key).value.attachments);
    await dropFilesExcept(new Set(attached.map(({ id }) => id)));
  } catch (error) {
    writeLog("warn", "Drafts of conversations that are gone may still be kept", { error });
  }
}

async function listNewConversations(): Promise<readonly string[]> {
  const { user } = await queryClient.ensureQueryData(accountQuery);
  const request = { userId: user.id };
  const { vaults } = await ask<{ vaults: { id: string }[] }>(VaultIpcChannel.GET_USER_VAULTS, request);
  return vaults.map(({ id }) => draftKey(id, undefined));
}

const findThread = (threadId: string) =>
  ask<AgentThreadSummary | null>(AgentIpcChannel.GET_THREAD, { threadId });
