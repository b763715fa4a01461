import type { ActiveChat } from "../../../../../shared/agent/agent-threads.ts";
import type { OpenChat, SQLiteJobStore } from "../jobs/sqlite-job-store.ts";
import type { ThreadManager } from "../memory/threads/thread-manager.ts";
import type { JobManager } from "./jobs/job-manager.ts";
import type { LiveAnswers } from "./live-answers.ts";

export interface ActiveChatParts {
  readonly store: Pick<SQLiteJobStore, "listOpenChats">;
  readonly jobs: Pick<JobManager, "getPlace">;
  readonly threadManager: Pick<ThreadManager, "get">;
  readonly answers: Pick<LiveAnswers, "getParts" | "hasToldEnd">;
}

/** The answers that are wanted, written or interrupted, in their order. */
export async function listActiveChats({
  store,
  jobs,
  threadManager,
  answers,
}: ActiveChatParts): Promise<ActiveChat[]> {
  const open = await store.listOpenChats();
  // Whoever hears of an end is told no more of that answer.
  const chats = open.filter(({ id, status }) => status !== "running" || !answers.hasToldEnd(id));
  const running = chats.filter(({ status }) => status === "running");
  const places = new Map(running.map(({ id }) => [id, jobs.getPlace(id)]));
  const findRunningIn = ({ threadId }: OpenChat) => running.find((chat) => chat.threadId === threadId);
  const speaking = running.find(({ id }) => !["yielded", "claims"].includes(places.get(id) ?? ""));
  const next = chats.find((chat) => chat.status === "pending" && !findRunningIn(chat));
  const findObstacle = (chat: OpenChat) => {
    if (places.get(chat.id) === "claims") return speaking;
    const obstacle = chat.status === "pending" ? (findRunningIn(chat) ?? speaking ?? next) : undefined;
    return obstacle === chat ? undefined : obstacle;
  };
  const obstacles = new Map(chats.map((chat) => [chat, findObstacle(chat)]));
  const titles = new Map<OpenChat | undefined, ActiveChat["waitsFor"]>();
  for (const obstacle of new Set(obstacles.values())) {
    if (obstacle) titles.set(obstacle, await describeThread(obstacle, threadManager));
  }
  // Read in one go and last, so that nothing that is told meanwhile is missing from the answer.
  return chats.map((chat) => {
    const waitsFor = titles.get(obstacles.get(chat));
    return {
      executionId: chat.id,
      threadId: chat.threadId ?? "",
      status: places.get(chat.id) === "yielded" ? "paused" : chat.status,
      prompt: chat.prompt ?? "",
      createdAt: chat.createdAt,
      parts: answers.getParts(chat.id),
      ...(waitsFor && { waitsFor }),
    };
  });
}

async function describeThread(
  { threadId }: OpenChat,
  threadManager: Pick<ThreadManager, "get">,
): Promise<ActiveChat["waitsFor"]> {
  const thread = threadId ? await threadManager.get(threadId) : null;
  return thread ? { threadId: thread.id, title: thread.title } : undefined;
}
