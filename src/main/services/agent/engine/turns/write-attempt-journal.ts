import type { StepJournalStore } from "../../memory/journal/step-journal-store.ts";
import { addUsage } from "../steps/model-call/normalize-model-usage.ts";
import { type EndedRunRecord, writeRunJournal } from "./write-run-journal.ts";

/** All attempts at an answer are one run: each goes on counting its steps, and what it took, where the last one ended. */
export async function writeAttemptJournal(journal: StepJournalStore, attempt: EndedRunRecord): Promise<void> {
  const { run, steps, summary } = attempt;
  const earlier = await journal.getRun(run.runId);
  if (!earlier) return writeRunJournal(journal, attempt);
  for (const step of steps) {
    await journal.appendStep(run.runId, { ...step, stepNumber: earlier.totalSteps + step.stepNumber });
  }
  await journal.completeRun(run.runId, run.outcome, {
    ...summary,
    totalSteps: earlier.totalSteps + summary.totalSteps,
    totalUsage: addUsage(earlier.totalUsage, summary.totalUsage),
    totalCost: earlier.totalCost + summary.totalCost,
  });
}
