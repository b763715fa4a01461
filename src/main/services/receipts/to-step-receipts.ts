import type { InvocationReceipt } from "./invocation-receipt.ts";
import type { JournalStep, JournalToolResult } from "./journal-step.ts";
import { type FindRedactingAction, redactArguments, redactResult } from "./redact-recorded-call.ts";
import type { StepReceipt } from "./run-record.ts";

const TOLD_BY_INVOCATION = [
  "gate",
  "errorType",
  "surface",
  "vaultId",
  "invocationId",
  "runExecutionId",
  "policyDecisions",
  "hitlOutcome",
  "costPreviewOutcome",
  "startedAt",
  "completedAt",
] as const satisfies readonly (keyof InvocationReceipt)[];

/** One receipt for each tool call, and one for each answer without any. */
export function toStepReceipts(
  steps: readonly JournalStep[],
  actorId: string,
  findAction?: FindRedactingAction,
): StepReceipt[] {
  return steps
    .flatMap((step) =>
      step.toolResults.length > 0 ? describeToolCalls(step, findAction) : [describeAnswer(step)],
    )
    .map((receipt, stepIndex) => ({ stepIndex, actorId, ...receipt }));
}

type StepDescription = Omit<StepReceipt, "stepIndex" | "actorId">;

function describeAnswer({ cost = 0, commitStatus, modelResponse }: JournalStep): StepDescription {
  return { actionId: "model.respond", cost, durationMs: modelResponse.latencyMs, commitStatus };
}

// Only the model's call is billed. It counts once, with the first of its tools.
function describeToolCalls(step: JournalStep, findAction?: FindRedactingAction): StepDescription[] {
  return step.toolResults.map((call, index) => ({
    actionId: call.invocationReceipt?.actionId ?? call.toolName,
    inputs: call.invocationReceipt?.inputs ?? findArguments(step, call, findAction),
    outputs: call.error === null ? describeResult(call, findAction) : { error: call.error },
    cost: index === 0 ? (step.cost ?? 0) : 0,
    durationMs: call.durationMs,
    commitStatus: step.commitStatus,
    ...(call.error !== null && { errorType: "provider-error" }),
    ...describeInvocation(call.invocationReceipt),
  }));
}

function findArguments(
  { modelResponse }: JournalStep,
  { toolCallId, toolName }: JournalToolResult,
  findAction?: FindRedactingAction,
): unknown {
  const args = modelResponse.toolCalls.find((call) => call.toolCallId === toolCallId)?.args;
  return redactArguments(toolName, args, findAction);
}

/** What the model has read, unless the action leaves some of it out of its receipt. */
function describeResult(
  { toolName, result, invocationReceipt }: JournalToolResult,
  findAction?: FindRedactingAction,
): unknown {
  const redacted = redactResult(toolName, result, findAction);
  return redacted === result ? result : (invocationReceipt?.outputs ?? redacted);
}

function describeInvocation(receipt: Partial<InvocationReceipt> = {}): Partial<StepReceipt> {
  const told = TOLD_BY_INVOCATION.filter((field) => receipt[field] !== undefined && receipt[field] !== null);
  return Object.fromEntries(told.map((field) => [field, receipt[field]]));
}
