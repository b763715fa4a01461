/*
 * Stores an ended run in full: the run is created first, its steps are appended one after another
 * in their order, and the summary completes it under the same id.
 */
import type { AgentStep } from "../../memory/journal/agent-step.ts";
import type { NewAgentRun, RunSummary, StepJournalStore } from "../../memory/journal/step-journal-store.ts";

export interface EndedRunRecord {
  readonly run: NewAgentRun;
  readonly steps: readonly AgentStep[];
  readonly summary: RunSummary;
}

export async function writeRunJournal(
  journal: StepJournalStore,
  { run, steps, summary }: EndedRunRecord,
): Promise<void> {
  await journal.createRun(run);
  for (const step of steps) await journal.appendStep(run.runId, step);
  await journal.completeRun(run.runId, run.outcome, summary);
}
