/*
 * Changes, archives and deletes conversations, and has the list read again afterwards.
 * `changeConversation` and `deleteConversations` let a failure reach their caller, whose dialog
 * can tell of it. The two that archive are started from menus, so they tell of success or failure
 * themselves and offer to undo.
 */
import type { UpdateThreadRequest } from "../../../../../shared/agent/agent-requests.ts";
import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { ask } from "../../bridge/ask.ts";
import { countOf } from "../../formats/numbers.ts";
import { notify } from "../../notifications/notify.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { goTo, parseRoute } from "../../routing/route.ts";
import { refetchConversations } from "./use-conversations.ts";

export async function changeConversation(change: UpdateThreadRequest): Promise<void> {
  await ask(AgentIpcChannel.UPDATE_THREAD, change);
  await refetchConversations();
}

/** Whoever looks at one of them is led elsewhere. */
export async function deleteConversations(threadIds: readonly string[], elsewhere = "/ask"): Promise<void> {
  // If this fails, nobody is led away and the conversation stays on the screen.
  await ask(AgentIpcChannel.DELETE_THREADS, { threadIds });
  for (const threadId of threadIds) leave(threadId, elsewhere);
  await refetchConversations();
}

/** Puts a conversation away, or takes it back. It can be undone at once. */
export async function setArchived({ id, title }: AgentThreadSummary, isArchived: boolean): Promise<void> {
  const change = (archived: boolean) =>
    changeConversation({ threadId: id, status: archived ? "archived" : "active" });
  try {
    await change(isArchived);
    notify("success", `“${title}” is ${isArchived ? "in the archive" : "back in the list"}.`, {
      action: { label: "Undo", run: () => void change(!isArchived) },
    });
  } catch (error) {
    notify("error", `The conversation could not be moved. ${explainBriefly(error)}`);
  }
}

/** The same with several at once. */
export async function setAllArchived(
  threads: readonly AgentThreadSummary[],
  isArchived: boolean,
): Promise<void> {
  const change = async (archived: boolean) => {
    const status = archived ? "archived" : "active";
    try {
      // One after the other, and the first failure ends it: if the third of five fails, two are
      // moved and the last two aren't tried.
      for (const { id } of threads) await ask(AgentIpcChannel.UPDATE_THREAD, { threadId: id, status });
      return true;
    } catch (error) {
      notify("error", `Not all conversations could be moved. ${explainBriefly(error)}`);
      return false;
    } finally {
      // Runs after a failure too, because some may have been moved by then. The result is returned
      // only once this is done.
      await refetchConversations();
    }
  };
  if (!(await change(isArchived))) return;
  const what = countOf(threads.length, "conversation");
  notify("success", `Moved ${what} ${isArchived ? "to the archive" : "back to the list"}`, {
    action: { label: "Undo", run: () => void change(!isArchived) },
  });
}

/**
 * Does nothing unless the address shows this very conversation, so deleting others from the list
 * doesn't move the user.
 */
function leave(threadId: string, elsewhere: string): void {
  const [place, id] = parseRoute(window.location.hash).parts;
  if (place === "ask" && id === threadId) goTo(elsewhere, {}, { replace: true });
}
