/*
 * Shows one conversation with its transcript, the composer and, if opened, a side with details.
 * The transcript's store gives the thread, and the live answers tell what is still being answered
 * in it; together they decide whether the page or the notice of a lost conversation is shown. The
 * composer is told which execution is running, and whether an outside assistant answers.
 */
import { PanelRight, SearchX } from "lucide-react";
import { useEffect, useMemo } from "react";
import { AgentEventType } from "../../../../shared/agent/agent-event-type.ts";
import { useStore } from "../bridge/store.ts";
import { type PushedEvent, usePushed } from "../bridge/use-pushed.ts";
import { ThingMenu } from "../deeds/thing-menu.tsx";
import { Button } from "../primitives/button.tsx";
import { EmptyState } from "../primitives/empty-state.tsx";
import { IconButton } from "../primitives/icon-button.tsx";
import { useListInstead } from "../routing/places.ts";
import { goTo } from "../routing/route.ts";
import { AskLayout } from "./ask-layout.tsx";
import { Composer } from "./composer/composer.tsx";
import { isOpen } from "./live/live-answers.ts";
import { markRead, unreadThreads } from "./live/unread.ts";
import { useAnswerStates } from "./live/use-live-answers.ts";
import { lookedAtAnswer } from "./looking-back/looked-at-answer.ts";
import { ConversationSide } from "./side/conversation-side.tsx";
import { useSide } from "./side/use-side.ts";
import { openTranscript } from "./transcript/transcript.ts";
import { TranscriptView } from "./transcript/transcript-view.tsx";

/** One conversation, and the field for what comes next. */
export function Conversation({ threadId }: { readonly threadId: string }) {
  // Kept for as long as the id stays the same. Without the memo, each render would open another
  // transcript and subscribe to another store.
  const transcript = useMemo(() => openTranscript(threadId), [threadId]);
  const { thread } = useStore(transcript.store);
  usePushed<PushedEvent<{ readonly threadId?: string }>>(AgentEventType.THREAD_UPDATED, ({ data }) => {
    if (data.threadId === threadId) void transcript.refresh();
  });
  const { isOpen: isSideOpen, isSheet, setOpen: setSideOpen } = useSide();
  const unread = useStore(unreadThreads);
  // It depends on the unread list too, so an answer that arrives while the conversation is on the
  // screen is marked as read as well.
  useEffect(() => {
    if (unread.includes(threadId)) markRead(threadId);
  }, [unread, threadId]);
  // The dialogs about its answers close with it: they have links that lead away.
  useEffect(() => () => lookedAtAnswer.set(null), []);
  const open = useAnswerStates(threadId).filter(isOpen);
  // An answer that has its turn goes before those that wait: of "waiting" and "writing", the
  // second is taken. If all wait, it is the first of them, and without open answers it is
  // undefined.
  const running = open.find(({ state }) => state !== "waiting") ?? open[0];
  // Only null means gone; an undefined thread still gets the page, with a stand-by title. An open
  // answer also keeps the page, even if there is no thread.
  const isGone = thread === null && open.length === 0;
  // Called before the early return, since hooks must run in the same order on each render.
  useListInstead(isGone);
  if (isGone) {
    return (
      <AskLayout title="Ask">
        <EmptyState
          icon={SearchX}
          title="This conversation is gone"
          actions={<Button onClick={() => goTo("/ask")}>Begin a new one</Button>}
        >
          It was deleted, or the link comes from another computer.
        </EmptyState>
      </AskLayout>
    );
  }
  return (
    <AskLayout
      title={thread?.title ?? "Conversation"}
      actions={
        thread && (
          <>
            <IconButton
              icon={PanelRight}
              label="About this conversation"
              aria-pressed={isSideOpen}
              onClick={() => setSideOpen(!isSideOpen)}
            />
            <ThingMenu kind="conversation" thing={thread} />
          </>
        )
      }
      side={
        thread &&
        isSideOpen && (
          <ConversationSide
            thread={thread}
            transcript={transcript}
            isSheet={isSheet}
            onClose={() => setSideOpen(false)}
          />
        )
      }
    >
      <TranscriptView threadId={threadId} transcript={transcript} />
      <div className="mx-auto w-full max-w-3xl px-5 pb-4">
        <Composer
          thread={thread ?? undefined}
          runningExecutionId={running?.executionId}
          isAnsweredOutside={running?.outside !== undefined}
        />
      </div>
    </AskLayout>
  );
}
