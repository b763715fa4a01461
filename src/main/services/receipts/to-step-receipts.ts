import { redactToolCallContent } from "../event-store/redact-tool-call-content.ts";
import type { InvocationReceipt } from "./invocation-receipt.ts";
import type { JournalStep, JournalToolResult } from "./journal-step.ts";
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
export function toStepReceipts(steps: readonly JournalStep[], actorId: string): StepReceipt[] {
  return steps
    .flatMap((step) => (step.toolResults.length > 0 ? describeToolCalls(step) : [describeAnswer(step)]))
    .map((receipt, stepIndex) => ({ stepIndex, actorId, ...receipt }));
}

type StepDescription = Omit<StepReceipt, "stepIndex" | "actorId">;

function describeAnswer({ cost = 0, commitStatus, modelResponse }: JournalStep): StepDescription {
  return { actionId: "model.respond", cost, durationMs: modelResponse.latencyMs, commitStatus };
}

// Only the model's call is billed. It counts once, with the first of its tools.
function describeToolCalls(step: JournalStep): StepDescription[] {
  return step.toolResults.map((call, index) => ({
    actionId: call.invocationReceipt?.actionId ?? call.toolName,
    inputs: call.invocationReceipt?.inputs ?? findArguments(step, call),
    outputs: call.error === null ? call.result : { error: call.error },
    cost: index === 0 ? (step.cost ?? 0) : 0,
    durationMs: call.durationMs,
    commitStatus: step.commitStatus,
    ...(call.error !== null && { errorType: "provider-error" }),
    ...describeInvocation(call.invocationReceipt),
  }));
}

function findArguments({ modelResponse }: JournalStep, { toolCallId, toolName }: JournalToolResult): unknown {
  const args = modelResponse.toolCalls.find((call) => call.toolCallId === toolCallId)?.args;
  return redactToolCallContent({ toolName, args }).args;
}

function describeInvocation(receipt: Partial<InvocationReceipt> = {}): Partial<StepReceipt> {
  const told = TOLD_BY_INVOCATION.filter((field) => receipt[field] !== undefined && receipt[field] !== null);
  return Object.fromEntries(told.map((field) => [field, receipt[field]]));
}
