/*
 * Turns the cause of a run's end into a RunEnd, and tells the user and the telemetry of it. The
 * constant and the three endWith functions build that value, findClosingWords makes of it what the
 * user still has to read, and publishRunEnd picks the one event to send. The published text is
 * read from the state's messages, so closing words are in it only if they were added there before.
 */
import { messageOf } from "../../../../libs/message-of.ts";
import type { RunOutcome } from "../../../receipts/build-run-receipt.ts";
import type { BudgetConfig } from "../../budgets/budget-config.ts";
import type { BudgetStopReason } from "../../budgets/check-budget-limits.ts";
import { cloneWithOverrides } from "../../errors/clone-with-overrides.ts";
import { isNonRetryableError, readFailure } from "../../errors/failure.ts";
import { explainInConversation } from "../../errors/model-call-error.ts";
import { readAnswerText } from "../turns/read-answer-text.ts";
import { explainBudgetStop, explainCutOff, listBegunChanges } from "./explain-stop.ts";
import { type CompletedRun, publishRunCompleted } from "./publish-run-completed.ts";
import type { RunJournalStep } from "./run-result.ts";

export interface RunEnd {
  readonly outcome: RunOutcome;
  readonly stopCondition: string;
  /** Only failures have one. */
  readonly error?: unknown;
  /** What the user is told where the answer ends too early. */
  readonly explanation?: string | undefined;
}

export const CANCELLED: RunEnd = { outcome: "cancelled", stopCondition: "cancelled" };

export function endWithAnswer(finishReason: string): RunEnd {
  return { outcome: "completed", stopCondition: "final-answer", explanation: explainCutOff(finishReason) };
}

export function endWithBudget(reason: BudgetStopReason, budget: BudgetConfig): RunEnd {
  const explanation = explainBudgetStop(reason, budget);
  return { outcome: "budget_exhausted", stopCondition: "budget-exceeded", explanation };
}

/** Another attempt would do again what a run has written already. */
export function endWithFailure(thrown: unknown, hasWritten: boolean): RunEnd {
  const explained = explainInConversation(thrown);
  // Anything can be thrown, but the steps below judge and clone an Error.
  const failure = explained instanceof Error ? explained : new Error(messageOf(explained));
  // The outcome is judged by the failure before its override: a passing failure after a write
  // stays "failed_transient", while its error says that it is not retryable.
  return {
    outcome: isNonRetryableError(failure) ? "failed_permanent" : "failed_transient",
    stopCondition: "error",
    error: hasWritten ? cloneWithOverrides(failure, { retryable: false }) : failure,
  };
}

/** What is to be said after the model's own words. Nothing where these say it all. */
export function findClosingWords(
  { outcome, error, explanation }: Pick<RunEnd, "outcome" | "error" | "explanation">,
  changes: readonly string[],
): string | undefined {
  // A completed run never lists its changes, even if its answer was cut off. Without changes the
  // explanation stands alone, and may be undefined.
  if (outcome === "completed" || changes.length === 0) return explanation;
  const reason = error === undefined ? "I was stopped here." : "I could not go on here.";
  return `${explanation ?? reason}\n\n${listBegunChanges(changes)}`;
}

export interface EndedRun extends CompletedRun {
  readonly journalSteps: readonly RunJournalStep[];
  readonly hasBegunToAnswer: boolean;
}

/** Tells of the end in the one way that fits it. */
export function publishRunEnd(run: EndedRun, { outcome, stopCondition, error }: RunEnd): void {
  const { telemetry, journalSteps, startedAt, hasBegunToAnswer, state } = run;
  // An empty answer becomes null, and an aborted stream then carries no partialText at all.
  const text = readAnswerText(state.messages) || null;
  // A run that ended before its first step has no last response, hence "unknown".
  const { finishReason = "unknown" } = journalSteps.at(-1)?.modelResponse ?? {};
  const durationMs = Math.max(Date.now() - startedAt, 0);
  const end = { stepCount: journalSteps.length, durationMs, stopCondition };
  // The error decides first, whatever the outcome is. Only without one does it matter whether the
  // run was cancelled, and then whether an answer had begun.
  if (error !== undefined) {
    const { code } = readFailure(error);
    const described = { message: messageOf(error), ...(typeof code === "string" && { code }) };
    telemetry?.publishExecutionFailed({ ...end, error: described });
  } else if (outcome !== "cancelled") {
    publishRunCompleted(run, journalSteps, text, finishReason, stopCondition);
  } else if (hasBegunToAnswer) {
    telemetry?.publishStreamAborted({ ...end, ...(text && { partialText: text }) });
  } else {
    telemetry?.publishExecutionCancelled(end);
  }
}
