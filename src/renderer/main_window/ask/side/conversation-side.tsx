/*
 * Puts together the panel beside a conversation. Messages from the transcript's store and the
 * states of live answers are joined into turns, and each section gets just the part that it needs.
 * Citations and steps cover only the messages read so far, so they can grow when the button near
 * the end reads older ones.
 */
import { useMemo } from "react";
import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import { useStore } from "../../bridge/store.ts";
import { Button } from "../../primitives/button.tsx";
import { SidePanel } from "../../primitives/side-panel.tsx";
import { useAnswerStates } from "../live/use-live-answers.ts";
import { listTurns } from "../transcript/list-turns.ts";
import type { Transcript } from "../transcript/transcript.ts";
import { BelongsTo } from "./belongs-to.tsx";
import { CitedSources } from "./cited-sources.tsx";
import { Figures } from "./figures.tsx";
import { Attached, WrittenFiles } from "./files.tsx";
import { IncludedDocuments } from "./included-documents.tsx";
import { listCited } from "./list-cited.ts";
import { MayRead } from "./may-read.tsx";
import { SideSection } from "./side-section.tsx";
import { StepsSoFar } from "./steps-so-far.tsx";

interface ConversationSideProps {
  readonly thread: AgentThreadSummary;
  readonly transcript: Transcript;
  readonly isSheet: boolean;
  readonly onClose: () => void;
}

/** What a conversation rests on, what was done in it, and what it may do. */
export function ConversationSide({ thread, transcript, isSheet, onClose }: ConversationSideProps) {
  const { messages, hasOlder } = useStore(transcript.store);
  const answers = useAnswerStates(thread.id);
  const turns = listTurns(messages, answers);
  // Live states can change while the messages stay the same; the citations aren't counted again
  // for that.
  const cited = useMemo(() => listCited(messages), [messages]);
  const summaries = messages.filter(({ role }) => role === "system");
  const questions = turns.map(({ question }) => question);
  // A turn may have no question, and a message may have no attachments. Both add nothing to the
  // list.
  const attached = [...summaries, ...questions].flatMap((message) => message?.attachments ?? []);
  // Without a scopeLock there is no projectId, and both sections about a project are left out. One
  // of them takes the id as a number, the other as text.
  const { projectId } = (thread.metadata.scopeLock ?? {}) as { readonly projectId?: string | null };
  // The key on IncludedDocuments starts its choice afresh for another thread, and the one on
  // Attached keeps the files of the thread before from showing in the meantime. StepsSoFar draws
  // an empty list when no turn has steps, and the class around it then hides the title as well.
  return (
    <SidePanel title="About this conversation" isSheet={isSheet} onClose={onClose}>
      <BelongsTo thread={thread} />
      <MayRead thread={thread} />
      {projectId && <IncludedDocuments key={thread.id} thread={thread} projectId={Number(projectId)} />}
      <CitedSources entries={cited} />
      <Attached key={thread.id} threadId={thread.id} ofQuestions={attached} />
      {projectId && <WrittenFiles projectId={projectId} latestMessageId={messages.at(-1)?.id} />}
      <div className="not-has-[li]:hidden">
        <SideSection title="What the assistant did">
          <StepsSoFar turns={turns} />
        </SideSection>
      </div>
      {hasOlder && (
        <Button kind="quiet" size="small" onClick={() => void transcript.readOlder()} className="-ml-2.5">
          Look further back
        </Button>
      )}
      <Figures threadId={thread.id} />
    </SidePanel>
  );
}
