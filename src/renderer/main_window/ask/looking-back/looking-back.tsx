/*
 * Opens the dialog that fits the answer held in the shared `lookedAtAnswer` store, and closes it
 * by setting the store to null. `AnswerDialog` finds the answer's run in its thread and passes it
 * on for grading or comparing. For a thread with a parent, `ComparedAcross` adds the parent's runs
 * to those it can be compared with.
 */
import { useEffect, useMemo } from "react";
import { useStore } from "../../bridge/store.ts";
import { openTranscript } from "../transcript/transcript.ts";
import { useArtifacts } from "../transcript/use-artifacts.ts";
import { CompareDialog } from "./compare-dialog.tsx";
import { GradeDialog } from "./grade-dialog.tsx";
import { type LookedAtAnswer, lookedAtAnswer } from "./looked-at-answer.ts";
import { listRuns, type RunOfAnswer } from "./run-of-answer.ts";

const close = () => lookedAtAnswer.set(null);

/** The dialog for the answer that somebody wants to know more about. */
export default function LookingBack() {
  const lookedAt = useStore(lookedAtAnswer);
  return lookedAt && <AnswerDialog {...lookedAt} />;
}

function AnswerDialog({ kind, threadId, executionId }: LookedAtAnswer) {
  const { thread } = useTranscript(threadId);
  const runs = useRuns(threadId);
  const run = runs.find((each) => each.executionId === executionId);
  // Nothing is drawn until both the thread and the run are there; as the hooks above deliver them,
  // this renders again.
  if (!thread || !run) return null;
  if (kind === "grade") return <GradeDialog run={run} onClose={close} />;
  const { parentThreadId } = thread.metadata;
  return typeof parentThreadId === "string" ? (
    <ComparedAcross run={run} runs={runs} formerThreadId={parentThreadId} onClose={close} />
  ) : (
    <CompareDialog run={run} others={without(run, runs)} onClose={close} />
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
  // The former conversation may not be open anywhere, so its transcript is refreshed here. `void`
  // keeps the promise from being returned to React, which expects a cleanup function or nothing.
  useEffect(() => void openTranscript(formerThreadId).refresh(), [formerThreadId]);
  return <CompareDialog run={run} others={[...without(run, runs), ...former]} onClose={onClose} />;
}

const without = (run: RunOfAnswer, runs: readonly RunOfAnswer[]): readonly RunOfAnswer[] =>
  runs.filter(({ executionId }) => executionId !== run.executionId);

const useTranscript = (threadId: string) =>
  useStore(useMemo(() => openTranscript(threadId), [threadId]).store);

function useRuns(threadId: string): readonly RunOfAnswer[] {
  const { messages } = useTranscript(threadId);
  const { data: artifacts } = useArtifacts(threadId);
  // The empty fallback is made inside the memo. As a dependency it would be a new array on each
  // render, and the runs would be listed anew each time.
  return useMemo(() => listRuns(messages, artifacts ?? []), [messages, artifacts]);
}
