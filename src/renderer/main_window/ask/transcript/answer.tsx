/*
 * Draws one answer of a conversation, while it is written and afterwards. Two origins flow
 * together: the live answer this window follows and the message that was kept, between which
 * findKeptAnswer chooses. Their parts become pieces of text and steps, the text yields the cited
 * handles, and those yield the entries for links and sources. Live state and kept artifacts then
 * decide what ends the answer: progress, a failure, a short note or the footer. Open questions of
 * the same execution stand below the pieces.
 */
import { Check, Copy, Ellipsis, RotateCw } from "lucide-react";
import { type MouseEvent, useMemo, useRef } from "react";
import type { HistoryMessage } from "../../../../../shared/agent/agent-threads.ts";
import { listCitedHandles } from "../../../../../shared/agent/citations.ts";
import type { HITLRequest } from "../../../../../shared/agent/hitl-request.ts";
import { listCitedEntries } from "../../../../../shared/agent/list-cited-entries.ts";
import { nameSources } from "../../../../../shared/agent/name-sources.ts";
import type { TurnPart } from "../../../../../shared/agent/turn-parts.ts";
import { useStore } from "../../bridge/store.ts";
import { CitedEntriesContext, ReadEntriesContext } from "../../content/links/entry-mention.tsx";
import { menuOf } from "../../deeds/menu-of.ts";
import { IconButton } from "../../primitives/icon-button.tsx";
import { Menu, type MenuGroups, RightClickMenu } from "../../primitives/menu.tsx";
import { Moment } from "../../primitives/moment.tsx";
import { useFocusKept } from "../../primitives/use-focus-kept.ts";
import { QuestionCard } from "../../questions/question-card.tsx";
import { useQuestions } from "../../questions/use-questions.ts";
import { returnToWriting } from "../composer/use-field-focus.ts";
import { isOpen } from "../live/live-answers.ts";
import { usePossibleAnswer } from "../live/use-live-answers.ts";
import { grades } from "../looking-back/grade.ts";
import { AnswerText } from "./answer-text.tsx";
import type { AnyAnswer } from "./any-answer.ts";
import { Failure } from "./failure.tsx";
import { findFailure } from "./find-failure.ts";
import { findKeptAnswer } from "./find-kept-answer.ts";
import { groupParts } from "./group-parts.ts";
import { listReadEntries } from "./list-read-entries.ts";
import { Notices } from "./notices.tsx";
import { ProgressLine } from "./progress-line.tsx";
import { Sources } from "./sources.tsx";
import { Steps } from "./steps.tsx";
import { isOfSubscription } from "./sum-usage.ts";
import { tellCost } from "./tell-cost.ts";
import { textOfMessage } from "./text-of-message.ts";
import { useArtifactsOf } from "./use-artifacts.ts";
import { useCopy } from "./use-copy.ts";

interface AnswerProps {
  readonly threadId: string;
  readonly executionId: string | undefined;
  /** As soon as it is kept. */
  readonly message: HistoryMessage | undefined;
  /** Whether no later question was answered: this answer may still be written. */
  readonly isLatest: boolean;
  readonly onAskAgain: (() => void) | undefined;
}

/**
 * One shared empty list. A new one at each render would count as a changed dependency, and useMemo
 * would group the parts again.
 */
const NO_PARTS: readonly TurnPart[] = [];

/** What the assistant did and wrote, while it does and afterwards. */
export function Answer({ threadId, executionId = "", message: kept, isLatest, onAskAgain }: AnswerProps) {
  // Undefined while nothing is kept, true for a kept beginning, false for a complete answer. Only
  // false rules out that it goes on, so an answer without a message is still followed.
  const isUnfinished = kept?.id.endsWith(":unfinished-answer");
  const mayGoOn = isLatest && executionId !== "" && isUnfinished !== false;
  const live = usePossibleAnswer({ executionId, threadId }, mayGoOn);
  // Can be undefined although something is kept, namely when the live answer has shown more. The
  // parts then come from `live`; taking them from `kept` would drop text that is already on the
  // screen.
  const message = findKeptAnswer(kept, live);
  const artifacts = useArtifactsOf(executionId);
  const asked = useQuestionsOf(executionId);
  const body = useRef<HTMLDivElement>(null);
  useFocusKept(body, asked.map(({ id }) => id).join(" "), () => goOnIn(threadId));
  const grade = useStore(grades).get(executionId)?.grade;
  // An answer that was taken over from another conversation has left nothing here, and assistants outside tell little.
  const isRunKnown = artifacts.some((artifact) => artifact.kind === "usage" && !isOfSubscription(artifact));
  const isGrowing = live !== undefined && isOpen(live);
  const parts = message?.parts ?? live?.parts ?? NO_PARTS;
  const pieces = useMemo(() => groupParts(parts), [parts]);
  const hasText = pieces.some(({ kind }) => kind === "text");
  // Only for a kept message whose parts hold no text. Otherwise the pieces show the text already,
  // and it would stand there twice.
  const wholeText = message && !hasText ? textOfMessage(message) : "";
  const texts = [...pieces.flatMap((piece) => (piece.kind === "text" ? piece.text : [])), wholeText];
  // An empty wholeText leaves a blank line at the end of the join, which trim removes. Without any
  // words this is the empty string, which the lines below take as no answer.
  const text = texts.join("\n\n").trim();
  const sources = message?.sources;
  // Joined to a string because useMemo compares by identity. While the text grows without a new
  // citation, the string stays equal, `cited` stays the same object, and readers of its context
  // needn't be drawn again.
  const handles = listCitedHandles(text).join(" ");
  const cited = useMemo(() => listCitedEntries(handles.split(" "), sources), [handles, sources]);
  const read = useMemo(() => listReadEntries(message), [message]);
  // The artifacts matter only once there is no live answer; as long as there is one, findFailure
  // goes by its state alone.
  const failure = isGrowing ? undefined : findFailure(live, artifacts);
  const cost = tellCost(artifacts);
  // A live answer tells by itself that it was stopped. Later, only the id of a kept beginning
  // shows that it was broken off.
  const isStopped = live ? live.state === "stopped" : isUnfinished;
  // True for stopped and empty answers too, so these also get a menu and a footer.
  const isDone = !isGrowing && !failure;
  const answer: AnyAnswer = {
    threadId,
    text: text && nameSources(text, cited),
    executionId: text && isRunKnown ? executionId : undefined,
    onAskAgain,
  };
  const menu = isDone ? menuOf("answer", answer) : [];
  return (
    <CitedEntriesContext value={cited}>
      <RightClickMenu groups={menu} disabled={!isDone}>
        <div
          ref={body}
          tabIndex={-1}
          onContextMenuCapture={leaveSelection}
          className="flex flex-col gap-3 outline-none"
        >
          <ReadEntriesContext value={read}>
            {pieces.map((piece, index) => {
              // Only the last piece can still grow. Those before it are passed as finished even
              // while the answer goes on.
              const isLast = isGrowing && index === pieces.length - 1;
              return piece.kind === "text" ? (
                <AnswerText key={piece.id} text={piece.text} isGrowing={isLast} />
              ) : (
                <Steps key={piece.id} steps={piece.steps} isGrowing={isLast} />
              );
            })}
            {wholeText && <AnswerText text={wholeText} />}
          </ReadEntriesContext>
          {asked.map((question) => (
            <QuestionCard key={question.id} question={question} />
          ))}
          {isGrowing && asked.length === 0 && <ProgressLine answer={live} />}
          {failure && <Failure failure={failure} cost={cost} onAskAgain={onAskAgain} />}
          {!failure && !isGrowing && (isStopped || !text) && (
            <p className="text-text-tertiary">{isStopped ? "Stopped" : "There is no answer to this."}</p>
          )}
          <Notices artifacts={artifacts} />
          {!isGrowing && <Sources entries={cited} />}
          {isDone && (
            <Footer answer={answer} menu={menu} answeredAt={message?.timestamp} cost={cost} grade={grade} />
          )}
        </div>
      </RightClickMenu>
    </CitedEntriesContext>
  );
}

/** Whoever has answered a question comes to the next one in the conversation, or writes. */
function goOnIn(threadId: string): void {
  // The first in document order, whichever answer it belongs to.
  const next = document.querySelector<HTMLElement>('[role="log"] [data-question]');
  if (next) next.focus();
  else returnToWriting(threadId);
}

/** What the assistant asks before it goes on. */
function useQuestionsOf(executionId: string): readonly HITLRequest[] {
  const { data: open } = useQuestions();
  // The run named in the metadata goes before the execution that asked. So a question from another
  // execution still stands below the answer of the run it names.
  const isOfAnswer = ({ metadata, executionId: askedBy }: HITLRequest) =>
    (metadata?.runExecutionId ?? askedBy) === executionId;
  // Empty until the questions are loaded. The filter makes a new array at each render, which is
  // why the ids are joined to a string before useFocusKept gets them.
  return open?.questions.filter(isOfAnswer) ?? [];
}

/** The browser's own menu copies what is selected. */
function leaveSelection(event: MouseEvent): void {
  // Runs in the capture phase, before handlers that wait for the event to bubble, so the answer's
  // own menu doesn't see the click. The default isn't prevented, and that leaves the browser's
  // menu in place.
  if (!getSelection()?.isCollapsed) event.stopPropagation();
}

interface FooterProps {
  readonly answer: AnyAnswer;
  readonly answeredAt: number | undefined;
  readonly cost: string | undefined;
  readonly grade: string | undefined;
  readonly menu: MenuGroups;
}

function Footer({ answer: { text, onAskAgain }, answeredAt, cost, grade, menu }: FooterProps) {
  const [isCopied, copy] = useCopy();
  // A cost of "$0.02" and the grade "B" give "$0.02 · Grade B". If one is missing, no dot is left
  // over; if both are, the string is empty.
  const figures = [cost, grade && `Grade ${grade}`].filter(Boolean).join(" · ");
  return (
    <div className="-mt-1.5 -ml-1.5 flex h-7 items-center text-text-tertiary">
      {text && (
        <IconButton icon={isCopied ? Check : Copy} label="Copy the answer" onClick={() => copy(text)} />
      )}
      {onAskAgain && <IconButton icon={RotateCw} label="Ask again" onClick={onAskAgain} />}
      {(text || onAskAgain) && (
        <Menu groups={menu} align="start">
          <IconButton icon={Ellipsis} label="More for this answer" />
        </Menu>
      )}
      <span className="ml-2 text-xs opacity-0 transition-opacity group-focus-within/turn:opacity-100 group-hover/turn:opacity-100">
        {answeredAt !== undefined && <Moment at={answeredAt} />}
        {answeredAt !== undefined && figures && " · "}
        {figures}
      </span>
    </div>
  );
}
