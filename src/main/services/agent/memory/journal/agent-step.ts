import { parseRecord } from "../../../../../../shared/values.ts";
import type { JournalToolResult } from "../../../receipts/journal-step.ts";
import { omitRawBytes } from "../../events/omit-raw-bytes.ts";
import type { RunUsage } from "../../events/run-moments.ts";

export interface StepModelRequest {
  readonly model: string;
  readonly provider: string;
  readonly messageCount: number;
  readonly toolsAvailable: readonly string[];
  readonly systemPromptHash: string;
}

export interface StepToolCall {
  readonly toolCallId: string;
  readonly toolName: string;
  readonly args: unknown;
}

export interface StepModelResponse {
  readonly text: string | null;
  readonly toolCalls: readonly StepToolCall[];
  readonly usage: RunUsage;
  readonly finishReason: string;
  readonly latencyMs: number;
  /** Which sources the model was shown, for its citations. */
  readonly promptProjection?: unknown;
}

/** Of a step, what its model was shown of the vault. */
export interface StepSources {
  readonly modelResponse: Pick<StepModelResponse, "promptProjection">;
  readonly toolResults?: readonly Pick<StepToolResult, "result">[];
}

export interface StepToolResult extends JournalToolResult {
  readonly privateMeta?: unknown;
}

/** One call of a model in a run, with what became of the tools that the model called. */
export interface AgentStep {
  readonly stepNumber: number;
  /** When it started, as ISO-8601 text. */
  readonly timestamp: string;
  readonly modelRequest: StepModelRequest;
  readonly modelResponse: StepModelResponse;
  /** What was decided about each call that needed an approval. */
  readonly approvals: Readonly<Record<string, string>>;
  readonly toolResults: readonly StepToolResult[];
  readonly commitStatus: "committed" | "rolled_back";
}

/** The tools that were called in a step, and what they answered. */
export interface JournaledStep extends Pick<AgentStep, "stepNumber" | "timestamp" | "toolResults"> {
  readonly runId: string;
  readonly toolCalls: readonly StepToolCall[];
}

export interface AgentStepRow {
  readonly step_number: number;
  readonly timestamp: string;
  readonly model_request: string;
  readonly model_response: string;
  readonly approvals: string | null;
  readonly tool_results: string | null;
  readonly commit_status: AgentStep["commitStatus"];
}

export function toAgentStep(row: AgentStepRow): AgentStep {
  return {
    stepNumber: row.step_number,
    timestamp: row.timestamp,
    modelRequest: JSON.parse(row.model_request),
    modelResponse: JSON.parse(row.model_response),
    approvals: (parseRecord(row.approvals) ?? {}) as AgentStep["approvals"],
    toolResults: row.tool_results === null ? [] : JSON.parse(row.tool_results),
    commitStatus: row.commit_status,
  };
}

export function toAgentStepRow(step: AgentStep): AgentStepRow {
  const { approvals } = step;
  const toolResults = step.toolResults.map((call) => ({ ...call, result: omitRawBytes(call.result) }));
  return {
    step_number: step.stepNumber,
    timestamp: step.timestamp,
    model_request: JSON.stringify(step.modelRequest),
    model_response: JSON.stringify(step.modelResponse),
    approvals: Object.keys(approvals).length > 0 ? JSON.stringify(approvals) : null,
    tool_results: toolResults.length > 0 ? JSON.stringify(toolResults) : null,
    commit_status: step.commitStatus,
  };
}
