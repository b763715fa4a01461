import type { ModelMessage, ToolSet } from "ai";
import type { RunOutcome, RunReceiptResult } from "../../../receipts/build-run-receipt.ts";
import type { RunConsumption } from "../../budgets/budget-config.ts";
import type { RunUsage } from "../../events/run-moments.ts";
import type { ContextAssemblyReceipt } from "../../memory/context/receipt/build-context-assembly-receipt.ts";
import type { AgentStep } from "../../memory/journal/agent-step.ts";

/** How far a run has come. */
export interface RunState extends RunConsumption {
  /** By the names that the model knows them by. */
  readonly resolvedTools: Readonly<ToolSet>;
  readonly contextAssemblyReceipt?: ContextAssemblyReceipt | undefined;
  readonly accumulatedUsage: RunUsage;
  /** After the run the last one is the answer if the assistant wrote it, also the beginning of one that was stopped or has failed. */
  readonly messages: readonly ModelMessage[];
  /** As the current step has it. */
  readonly assembledSystem: string;
}

export interface RunJournalStep extends AgentStep {
  /** In US dollars. The journal doesn't keep it. */
  readonly cost: number;
}

/** The run's publisher has told of its end already, whatever end it was. */
export interface RunResult extends Pick<RunReceiptResult, "compensation"> {
  readonly outcome: RunOutcome;
  /** Why the run has failed. To be thrown once the turn is kept: the job learns from it whether to try again. */
  readonly error?: unknown;
  /** What the run itself has added to the model's words: why the answer ends too early. */
  readonly closingWords?: string;
  readonly state: RunState;
  readonly journalSteps: readonly RunJournalStep[];
}
