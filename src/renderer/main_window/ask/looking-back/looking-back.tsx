import { useEffect, useMemo } from "react";
import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import { useStore } from "../../bridge/store.ts";
import { openTranscript } from "../transcript/transcript.ts";
import { useArtifacts } from "../transcript/use-artifacts.ts";
import { CompareDialog } from "./compare-dialog.tsx";
import { GradeDialog } from "./grade-dialog.tsx";
import { type LookedAtAnswer, lookedAtAnswer } from "./looked-at-answer.ts";
import { listRuns, type RunOfAnswer } from "./run-of-answer.ts";

/** The dialog for the answer that somebody wants to know more about. */
export function LookingBack({ thread }: { readonly thread: AgentThreadSummary }) {
  const lookedAt = useStore(lookedAtAnswer);
  useEffect(() => () => lookedAtAnswer.set(null), []);
  return lookedAt && <AnswerDialog thread={thread} lookedAt={lookedAt} />;
}

interface AnswerDialogProps {
  readonly thread: AgentThreadSummary;
  readonly lookedAt: LookedAtAnswer;
}

function AnswerDialog({ thread, lookedAt: { kind, executionId } }: AnswerDialogProps) {
  const runs = useRuns(thread.id);
  const run = runs.find((each) => each.executionId === executionId);
  if (!run) return null;
  const onClose = () => lookedAtAnswer.set(null);
  if (kind === "grade") return <GradeDialog run={run} onClose={onClose} />;
  const { parentThreadId } = thread.metadata;
  return typeof parentThreadId === "string" ? (
    <ComparedAcross run={run} runs={runs} formerThreadId={parentThreadId} onClose={onClose} />
  ) : (
    <CompareDialog run={run} others={without(run, runs)} onClose={onClose} />
  );
}

interface ComparedAcrossProps {
  readonly run: RunOfAnswer;
  readonly runs: readonly RunOfAnswer[];
  /** Where the conversation was until something was asked again. */
  readonly formerThreadId: string;
  readonly onClose: () => void;
}

function ComparedAcross({ run, runs, formerThreadId, onClose }: ComparedAcrossProps) {
  const former = useRuns(formerThreadId);
  useEffect(() => void openTranscript(formerThreadId).refresh(), [formerThreadId]);
  return <CompareDialog run={run} others={[...without(run, runs), ...former]} onClose={onClose} />;
}

const without = (run: RunOfAnswer, runs: readonly RunOfAnswer[]): readonly RunOfAnswer[] =>
  runs.filter(({ executionId }) => executionId !== run.executionId);

function useRuns(threadId: string): readonly RunOfAnswer[] {
  const { messages } = useStore(useMemo(() => openTranscript(threadId), [threadId]).store);
  const { data: artifacts } = useArtifacts(threadId);
  return useMemo(() => listRuns(messages, artifacts ?? []), [messages, artifacts]);
}
