import { findBlockIds } from "./find-block-ids.ts";
import type { JournalStep } from "./journal-step.ts";
import type { FindRedactingAction } from "./redact-recorded-call.ts";
import type { RunChange, RunRecord, RunStatus } from "./run-record.ts";
import { toStepReceipts } from "./to-step-receipts.ts";

const STATUS_BY_OUTCOME = {
  completed: "completed",
  completed_with_fallback: "completed-with-fallback",
  awaiting_approval: "awaiting-approval",
  awaiting_input: "awaiting-input",
  failed_transient: "failed-transient",
  failed_permanent: "failed-permanent",
  timed_out: "timed-out",
  cancelled: "cancelled",
  budget_exhausted: "budget-exceeded",
  escalated: "escalated",
} as const satisfies Readonly<Record<string, RunStatus>>;

export type RunOutcome = keyof typeof STATUS_BY_OUTCOME;

/** Who a run was for. */
export interface RunReceiptConfig extends Pick<RunRecord, "runId" | "vaultId" | "runMode" | "threadId"> {
  readonly agentId: string;
  /** Where somebody else than the agent counts as having acted. */
  readonly receiptActor?: RunRecord["actor"];
  readonly receiptSurface?: RunRecord["surface"];
  /** Without anything private. */
  readonly receiptInputs?: unknown;
  readonly findRedactingAction?: FindRedactingAction | undefined;
  readonly versionInfo?: Pick<RunRecord, "agentVersion" | "promptVersion" | "toolsetVersion" | "releaseSha">;
}

/** How it ended, after whatever had to be undone. */
export interface RunReceiptResult {
  readonly outcome: RunOutcome;
  readonly state: { readonly startedAt: number; readonly accumulatedCost: number };
  readonly journalSteps: readonly JournalStep[];
  readonly compensation?: {
    readonly kind: string;
    readonly entries: readonly {
      readonly succeeded: boolean;
      readonly originalStepNumber: number;
      readonly originalToolCallId: string;
    }[];
  };
}

/** The record of a finished run, for the receipt store. */
export function buildRunReceipt(
  config: RunReceiptConfig,
  result: RunReceiptResult,
  completedAt: number = Date.now(),
): RunRecord {
  const {
    agentId,
    receiptActor: actor = { id: agentId, type: "agent" },
    receiptInputs,
    versionInfo,
  } = config;
  const { state, journalSteps, compensation } = result;
  const changes = findChanges(journalSteps);
  return {
    runId: config.runId,
    actor,
    surface: config.receiptSurface ?? null,
    vaultId: config.vaultId,
    status: STATUS_BY_OUTCOME[result.outcome],
    cost: state.accumulatedCost,
    duration: completedAt - state.startedAt,
    stepCount: journalSteps.length,
    startedAt: state.startedAt,
    completedAt,
    steps: toStepReceipts(journalSteps, actor.id, config.findRedactingAction),
    ...(receiptInputs !== undefined && { inputs: receiptInputs }),
    ...(changes.length > 0 && { changes }),
    ...(compensation && { compensated: summarizeCompensation(compensation) }),
    ...versionInfo,
    ...(config.runMode && { runMode: config.runMode }),
    ...(config.threadId && { threadId: config.threadId }),
  };
}

function findChanges(steps: readonly JournalStep[]): RunChange[] {
  return steps
    .filter(({ commitStatus }) => commitStatus === "committed")
    .flatMap(({ toolResults }) => toolResults.filter(({ error }) => error === null))
    .map(({ toolName: actionId, result }) => {
      const blockIds = findBlockIds(result);
      return blockIds.length > 0 ? { actionId, blockIds } : { actionId };
    });
}

function summarizeCompensation({ kind, entries }: NonNullable<RunReceiptResult["compensation"]>) {
  const undone = entries.filter(({ succeeded }) => succeeded);
  return {
    outcome: kind,
    compensatedStepIds: undone.map((entry) => `${entry.originalStepNumber}:${entry.originalToolCallId}`),
  };
}
