import { AgentEventType } from "../../../../../shared/agent/agent-event-type.ts";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { ask } from "../../bridge/ask.ts";
import { bridge } from "../../bridge/bridge.ts";
import type { PushedEvent } from "../../bridge/use-pushed.ts";
import { writeLog } from "../../bridge/write-log.ts";
import { listVaultIdsOnDisk } from "../../queries/vaults.ts";
import { forgetAddresses, listKeptAddresses } from "../../routing/kept-addresses.ts";
import { parseRoute } from "../../routing/route.ts";
import { markRead, unreadThreads } from "../live/unread.ts";
import { draftKey, draftOf, forgetDraft, listDraftKeys } from "./draft.ts";
import { dropFilesExcept } from "./kept-files.ts";

/** The first screen has all it needs by then. */
const AFTER_START_MS = 5000;

/** What was written for a conversation goes with it, wherever it was deleted, and so does what else is kept of it. */
export function followLostDrafts(): void {
  bridge.on<PushedEvent<{ readonly threadId?: string }>>(AgentEventType.MEMORY_CLEARED, ({ data }) => {
    if (!data.threadId) return void forgetLostDrafts();
    forgetConversation(data.threadId);
  });
  // Data may have been cleared while no window was open.
  setTimeout(() => void forgetLostDrafts(), AFTER_START_MS);
}

function forgetConversation(threadId: string): void {
  forgetDraft(threadId);
  markRead(threadId);
  forgetAddresses(({ address }) => address.includes(threadId));
}

async function forgetLostDrafts(): Promise<void> {
  try {
    const notBegun = (await listVaultIdsOnDisk()).map((id) => draftKey(id, undefined));
    const known = new Set([...listDraftKeys(), ...unreadThreads.value, ...listOpenConversations()]);
    for (const key of known) {
      const isThere = notBegun.includes(key) || (await findThread(key)) !== null;
      if (!isThere) forgetConversation(key);
    }
    const attached = listDraftKeys().flatMap((key) => draftOf(key).value.attachments);
    await dropFilesExcept(new Set(attached.map(({ id }) => id)));
  } catch (error) {
    writeLog("warn", "Drafts of conversations that are gone may still be kept", { error });
  }
}

/** Those to which places lead back. */
const listOpenConversations = (): string[] =>
  listKeptAddresses().flatMap(({ address }) => {
    const [screen, threadId] = parseRoute(address).parts;
    return screen === "ask" && threadId ? [threadId] : [];
  });

const findThread = (threadId: string) => ask(AgentIpcChannel.GET_THREAD, { threadId });
