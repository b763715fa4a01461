import type { ActiveChat } from "../../../../../shared/agent/agent-threads.ts";
import type { OpenChat, SQLiteJobStore } from "../jobs/sqlite-job-store.ts";
import type { ThreadManager } from "../memory/threads/thread-manager.ts";
import type { LiveAnswers } from "./live-answers.ts";

export interface ActiveChatParts {
  readonly store: Pick<SQLiteJobStore, "listOpenChats">;
  readonly threadManager: Pick<ThreadManager, "get">;
  readonly answers: Pick<LiveAnswers, "getParts" | "hasToldEnd">;
}

/** The answers that are wanted, written or interrupted, in their order. */
export async function listActiveChats({
  store,
  threadManager,
  answers,
}: ActiveChatParts): Promise<ActiveChat[]> {
  const open = await store.listOpenChats();
  // Whoever hears of an end is told no more of that answer.
  const chats = open.filter(({ id, status }) => status !== "running" || !answers.hasToldEnd(id));
  const current = chats.find(({ status }) => status !== "paused");
  const waitsFor = current && (await describeThread(current, threadManager));
  // Read in one go and last, so that nothing that is told meanwhile is missing from the answer.
  return chats.map((chat) => ({
    ...{ executionId: chat.id, threadId: chat.threadId ?? "", status: chat.status },
    ...{ prompt: chat.prompt ?? "", createdAt: chat.createdAt, parts: answers.getParts(chat.id) },
    ...(chat.status === "pending" && chat !== current && { waitsFor }),
  }));
}

async function describeThread(
  { threadId }: OpenChat,
  threadManager: Pick<ThreadManager, "get">,
): Promise<ActiveChat["waitsFor"]> {
  const thread = threadId ? await threadManager.get(threadId) : null;
  return thread ? { threadId: thread.id, title: thread.title } : undefined;
}
