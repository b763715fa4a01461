import { digestOf } from "../../memory/digest.ts";
import type { StepToolResult } from "../../memory/journal/agent-step.ts";
import type { RunJournalStep } from "./run-result.ts";
import { collectPromptProjection } from "./tool-calls/collect-prompt-projection.ts";
import type { ModelCallArguments, ModelCallResponse } from "./turn-interceptor.ts";

export interface EndedStep
  extends Pick<RunJournalStep, "stepNumber" | "toolResults" | "commitStatus" | "cost"> {
  readonly model: Pick<RunJournalStep["modelRequest"], "model" | "provider">;
  readonly call: ModelCallArguments;
  readonly response: ModelCallResponse;
  readonly startedAt: number;
  readonly latencyMs: number;
}

export function buildJournalStep(step: EndedStep): RunJournalStep {
  const { stepNumber, toolResults, commitStatus, cost, model, call, response, latencyMs } = step;
  const { responseText: text, proposedToolCalls: toolCalls, usage, finishReason } = response;
  const promptProjection = collectPromptProjection([{ toolResults }]);
  return {
    stepNumber,
    timestamp: new Date(step.startedAt).toISOString(),
    toolResults,
    commitStatus,
    cost,
    modelRequest: {
      ...model,
      messageCount: call.messages.length,
      toolsAvailable: Object.keys(call.tools).toSorted(),
      systemPromptHash: digestOf(call.system),
    },
    modelResponse: {
      text,
      toolCalls,
      usage,
      finishReason,
      latencyMs,
      ...(promptProjection && { promptProjection }),
    },
    approvals: readApprovals(toolResults),
  };
}

function readApprovals(results: readonly StepToolResult[]): RunJournalStep["approvals"] {
  const decisions = results.flatMap(({ toolCallId, invocationReceipt }) => {
    const decision = invocationReceipt?.policyTrace?.resolution.resolvedAs;
    return decision ? [[toolCallId, decision]] : [];
  });
  return Object.fromEntries(decisions);
}
