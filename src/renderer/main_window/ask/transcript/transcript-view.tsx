import { useVirtualizer } from "@tanstack/react-virtual";
import { ArrowDown } from "lucide-react";
import { type ClipboardEvent, useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import { useStore } from "../../bridge/store.ts";
import { findAllSelected } from "../../palette/select-text.ts";
import { Button } from "../../primitives/button.tsx";
import { SkeletonLines } from "../../primitives/skeleton.tsx";
import { Spinner } from "../../primitives/spinner.tsx";
import { Problem } from "../../problems/problem.tsx";
import { isAsLeft } from "../../routing/places.ts";
import { useRoute } from "../../routing/route.ts";
import { useAnswerStates } from "../live/use-live-answers.ts";
import { refetchFigures } from "../side/use-figures.ts";
import { copyConversation } from "./copy-conversation.ts";
import { findLeftTurn, keepTurn } from "./left-turn.ts";
import { listTurns, type Turn } from "./list-turns.ts";
import { textOfMessage } from "./text-of-message.ts";
import type { Transcript } from "./transcript.ts";
import { TurnView } from "./turn-view.tsx";
import { ArtifactsContext, refetchArtifacts, useArtifacts } from "./use-artifacts.ts";
import { useSoughtMessage } from "./use-sought-message.ts";

interface TranscriptViewProps {
  readonly threadId: string;
  readonly transcript: Transcript;
}

const LINE_PX = 24;
const LETTERS_PER_LINE = 80;
const AROUND_TURN_PX = 130;
/** Whoever is nearer to the end wants to see what comes. */
const AT_END_PX = 80;
const TURNS_BEFORE_TOP = 4;
/** Answers are kept a moment after they have ended. */
const KEPT_AFTER_MS = [150, 1500];

/** What was said, the latest at the bottom. */
export function TranscriptView({ threadId, transcript }: TranscriptViewProps) {
  const { messages, hasOlder, thread, error } = useStore(transcript.store);
  const answers = useAnswerStates(threadId);
  const states = answers.map(({ executionId, state }) => `${executionId} ${state}`).join("\n");
  // biome-ignore lint/correctness/useExhaustiveDependencies: the states stand for the answers
  const turns = useMemo(() => listTurns(messages, answers), [messages, states]);
  const { data: artifacts = [] } = useArtifacts(threadId);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what has ended is kept and can be read
  useEffect(() => {
    const timers = KEPT_AFTER_MS.map((delay) =>
      setTimeout(() => {
        void transcript.refresh();
        void refetchArtifacts(threadId);
        void refetchFigures(threadId);
      }, delay),
    );
    return () => timers.forEach(clearTimeout);
  }, [threadId, transcript, states]);
  if (error && messages.length === 0) {
    return (
      <div className="mx-auto w-full max-w-3xl px-5 pt-6">
        <Problem
          what="The conversation could not be read."
          error={error}
          onRetry={() => void transcript.refresh()}
        />
      </div>
    );
  }
  if (thread === undefined && turns.length === 0) {
    return (
      <div className="mx-auto w-full max-w-3xl px-5 pt-8">
        <SkeletonLines />
      </div>
    );
  }
  if (turns.length === 0) {
    return (
      <p className="grid min-h-0 flex-1 animate-late place-items-center px-5 text-center text-text-tertiary">
        Nothing has been said here yet, or it was forgotten.
      </p>
    );
  }
  return (
    <ArtifactsContext value={artifacts}>
      <Turns
        threadId={threadId}
        turns={turns}
        hasOlder={hasOlder}
        onTop={() => void transcript.readOlder()}
        onCopyAll={() => void copyConversation(transcript)}
      />
    </ArtifactsContext>
  );
}

interface TurnsProps {
  readonly threadId: string;
  readonly turns: readonly Turn[];
  readonly hasOlder: boolean;
  readonly onTop: () => void;
  readonly onCopyAll: () => void;
}

function Turns({ threadId, turns, hasOlder, onTop, onCopyAll }: TurnsProps) {
  const scroller = useRef<HTMLDivElement>(null);
  const { at, q } = useRoute().params;
  const [left] = useState(() => findLeftTurn(threadId));
  const sought = left !== undefined && isAsLeft() ? { ...left } : { at, q };
  const [isAtEnd, setAtEnd] = useState(!sought.at);
  const virtualizer = useVirtualizer({
    count: turns.length,
    getScrollElement: () => scroller.current,
    getItemKey: (index) => turns[index]!.id,
    estimateSize: (index) => estimateHeight(turns[index]!),
    anchorTo: "end",
    followOnAppend: true,
    scrollEndThreshold: AT_END_PX,
    overscan: 3,
    paddingStart: 24,
    paddingEnd: 32,
    gap: 28,
  });
  const rows = virtualizer.getVirtualItems();
  const lastAnswered = turns.findLastIndex(({ answer }) => answer !== undefined);
  const goToEnd = useEffectEvent(() => virtualizer.scrollToEnd());
  useEffect(() => goToEnd(), []);
  const firstShown = rows[0]?.index ?? 0;
  const readOlder = useEffectEvent(onTop);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a page may be too short to bring the top out of sight
  useEffect(() => {
    if (hasOlder && firstShown < TURNS_BEFORE_TOP) readOlder();
  }, [hasOlder, firstShown, turns.length]);
  // Whoever has just asked something wants to see it.
  const lastId = turns.at(-1)?.id;
  const isNew = turns.at(-1)?.answer === undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new question counts
  useEffect(() => {
    if (isNew) goToEnd();
  }, [lastId, isNew]);
  // Turns that have just been measured move the end, and nobody scrolls.
  const height = virtualizer.getTotalSize();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new height counts
  useEffect(() => {
    const frame = requestAnimationFrame(() => setAtEnd(isNearEnd(scroller.current!)));
    return () => cancelAnimationFrame(frame);
  }, [height]);
  const stayAtEnd = useEffectEvent(() => isAtEnd && goToEnd());
  useEffect(() => {
    // The field below takes more room while somebody writes in it.
    const observer = new ResizeObserver(() => stayAtEnd());
    observer.observe(scroller.current!);
    return () => observer.disconnect();
  }, []);
  useSoughtMessage({ turns, hasOlder, onReadOlder: onTop, virtualizer }, sought);
  const onScroll = () => {
    const isNowAtEnd = isNearEnd(scroller.current!);
    setAtEnd(isNowAtEnd);
    keepTurn(threadId, turns, virtualizer, isNowAtEnd);
  };
  const handleCopy = (event: ClipboardEvent) => {
    const isWhole = !hasOlder && rows.length === turns.length;
    // The browser has only what is drawn.
    if (isWhole || findAllSelected() !== event.currentTarget) return;
    event.preventDefault();
    onCopyAll();
  };
  return (
    <div className="relative min-h-0 flex-1">
      <div
        ref={scroller}
        data-scrolls
        data-text
        tabIndex={-1}
        role="log"
        aria-label="Conversation"
        aria-live="off"
        onScroll={onScroll}
        onCopy={handleCopy}
        className="h-full overflow-y-auto outline-none [overflow-anchor:none] [scrollbar-gutter:stable_both-edges]"
      >
        <div className="relative mx-auto max-w-3xl" style={{ height }}>
          {hasOlder && <Spinner className="absolute top-1 left-1/2 text-text-tertiary" />}
          {rows.map(({ key, index, start }) => (
            <div
              key={key}
              ref={virtualizer.measureElement}
              data-index={index}
              className="absolute inset-x-0 top-0 px-5 [contain:layout_style]"
              style={{ transform: `translateY(${start}px)` }}
            >
              <TurnView
                threadId={threadId}
                turn={turns[index]!}
                nextAskedAt={turns[index + 1]?.askedAt ?? Number.POSITIVE_INFINITY}
                isLatest={index >= lastAnswered}
              />
            </div>
          ))}
        </div>
      </div>
      {!isAtEnd && (
        <Button
          size="small"
          icon={ArrowDown}
          onClick={() => virtualizer.scrollToEnd({ behavior: "smooth" })}
          className="absolute bottom-3 left-1/2 -translate-x-1/2 animate-late rounded-full!"
        >
          To the latest
        </Button>
      )}
    </div>
  );
}

const isNearEnd = ({ scrollHeight, scrollTop, clientHeight }: Element): boolean =>
  scrollHeight - scrollTop - clientHeight <= AT_END_PX;

function estimateHeight({ question, answer, notice }: Turn): number {
  const letters = (question?.text.length ?? 0) + (answer ? textOfMessage(answer).length : 0);
  return notice === undefined ? AROUND_TURN_PX + Math.ceil(letters / LETTERS_PER_LINE) * LINE_PX : 44;
}
