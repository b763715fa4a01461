import { remembered } from "../../bridge/remembered.ts";
import { parseRoute } from "../../routing/route.ts";
import type { LiveAnswer } from "./live-answers.ts";

const KEPT_UNREAD = 200;

/** The conversations with an answer that nobody has looked at. */
export const unreadThreads = remembered<readonly string[]>("unread-conversations", []);

/** To be called when an answer is there. Whoever has its conversation open sees it. */
export function noteAnswer(answer: Pick<LiveAnswer, "threadId"> | undefined): void {
  if (!answer || isShown(answer.threadId) || unreadThreads.value.includes(answer.threadId)) return;
  unreadThreads.set((threads) => [answer.threadId, ...threads].slice(0, KEPT_UNREAD));
}

export function markRead(threadId: string): void {
  if (!unreadThreads.value.includes(threadId)) return;
  unreadThreads.set((threads) => threads.filter((id) => id !== threadId));
}

/** Whether somebody has this conversation before them. */
export function isShown(threadId: string): boolean {
  const [place, id] = parseRoute(window.location.hash).parts;
  return place === "ask" && id === threadId && document.visibilityState === "visible";
}
