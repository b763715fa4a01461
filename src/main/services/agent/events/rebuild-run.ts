/*
 * Works out from the stored events of a run what it did and cost, in the form that a run receipt
 * is built from. rebuildRun keeps the last attempt, read picks the events of one type and parses
 * them, and rebuildSteps joins them by step number and tool call id. Events have to come in the
 * order in which they happened, because the last start and the last event are found by position.
 * The schemas repeat the field names that KestruneBusIntegration writes, so both have to change
 * together.
 */
import { z } from "zod";
import { AgentRunEventType } from "../../../../../shared/agent/agent-run-event-type.ts";
import { findModelPricing, priceRequest } from "../../../../../shared/models/price-request.ts";
import type { QueryEventDto } from "../../event-store/event-records.ts";
import type { RunReceiptConfig, RunReceiptResult } from "../../receipts/build-run-receipt.ts";
import type { JournalStep, JournalToolResult } from "../../receipts/journal-step.ts";
import type { RunRefs } from "./agent-version-info.ts";

/** The events that tell what a run did and what it cost. */
export const TELLING_EVENT_TYPES = [
  AgentRunEventType.EXECUTION_STARTED,
  AgentRunEventType.CONTEXT_ASSEMBLY,
  AgentRunEventType.STEP_FINISHED,
  AgentRunEventType.MODEL_CALL,
  AgentRunEventType.TOOL_INVOKE,
  AgentRunEventType.TOOL_RESULT,
];

export interface RebuiltRun {
  readonly config: RunReceiptConfig & { readonly refs: RunRefs };
  readonly result: RunReceiptResult;
  /** When it was last heard of. */
  readonly endedAt: number;
}

/**
 * Needed in full: if the last start doesn't fit, nothing is rebuilt, even when an earlier start
 * would.
 */
const StartSchema = z.object({
  runId: z.string(),
  agentId: z.string(),
  startedAt: z.number(),
  refs: z.object({
    runMode: z.string(),
    agentVersion: z.string(),
    promptVersion: z.string(),
    toolsetVersion: z.string(),
    releaseSha: z.string(),
    threadId: z.string().optional(),
  }),
});
const StepSchema = z.object({
  stepNumber: z.number(),
  latencyMs: z.number(),
  "kestrune.step.cost_usd": z.number(),
});
/**
 * Token counts default to 0 because publishModelCall leaves out those it doesn't know.
 */
const ModelCallSchema = z.object({
  stepNumber: z.number(),
  durationMs: z.number(),
  "gen_ai.request.model": z.string(),
  "gen_ai.usage.input_tokens": z.number().default(0),
  "gen_ai.usage.output_tokens": z.number().default(0),
});
const ToolCallSchema = z.object({
  stepNumber: z.number(),
  "gen_ai.tool.name": z.string(),
  "gen_ai.tool.call.id": z.string(),
  "gen_ai.tool.call.arguments": z.unknown().optional(),
});
const ToolResultSchema = z.object({
  // The action's own name, while the call has the one that the model knows.
  "gen_ai.tool.name": z.string(),
  "gen_ai.tool.call.id": z.string(),
  "gen_ai.tool.call.result": z.unknown().optional(),
  "kestrune.tool.success": z.boolean(),
  "kestrune.tool.duration_ms": z.number(),
  "kestrune.tool.error_message": z.string().nullish(),
});

const UNFINISHED_CALL = "The application ended before this did";
const FAILED_CALL = "It failed";

/** What a run did, from its events. A run that was tried again has several starts, of which the last counts. */
export function rebuildRun(events: readonly QueryEventDto[]): RebuiltRun | undefined {
  // Without a start the index is -1, and slice(-1) keeps just the last event. That one is no start
  // either, so the function returns undefined below, as it does for an empty list.
  const attempt = events.slice(
    events.findLastIndex(({ type }) => type === AgentRunEventType.EXECUTION_STARTED),
  );
  const [start] = read(attempt, AgentRunEventType.EXECUTION_STARTED, StartSchema);
  const last = attempt.at(-1);
  if (!start || !last) return undefined;
  const { refs, startedAt } = start;
  // What remains after taking out the mode and the thread are the three versions and the release.
  const { runMode, threadId, ...versionInfo } = refs;
  const journalSteps = rebuildSteps(attempt);
  const accumulatedCost = journalSteps.reduce((sum, { cost = 0 }) => sum + cost, 0);
  // The outcome is the same whatever the events tell, and endedAt is the time of the last event of
  // any type in the attempt.
  return {
    config: {
      runId: start.runId,
      agentId: start.agentId,
      vaultId: findVaultId(attempt),
      refs,
      runMode,
      threadId,
      versionInfo,
    },
    result: { outcome: "failed_transient", state: { startedAt, accumulatedCost }, journalSteps },
    endedAt: Date.parse(last.timestamp),
  };
}

function findVaultId(events: readonly QueryEventDto[]): string {
  const [context] = read(events, AgentRunEventType.CONTEXT_ASSEMBLY, z.object({ vaultId: z.string() }));
  return context?.vaultId ?? "unknown";
}

function rebuildSteps(events: readonly QueryEventDto[]): JournalStep[] {
  const finished = read(events, AgentRunEventType.STEP_FINISHED, StepSchema);
  const modelCalls = read(events, AgentRunEventType.MODEL_CALL, ModelCallSchema);
  const calls = read(events, AgentRunEventType.TOOL_INVOKE, ToolCallSchema);
  const results = read(events, AgentRunEventType.TOOL_RESULT, ToolResultSchema);
  // A step counts as soon as its end, a model call or a tool call names it, and the set keeps it
  // single. Results have no step number in their schema and join through their calls.
  const stepNumbers = new Set([...finished, ...modelCalls, ...calls].map(({ stepNumber }) => stepNumber));
  return [...stepNumbers]
    .sort((one, other) => one - other)
    .map((stepNumber) => {
      // The figures of a finished step win, so its model calls aren't added on top of them. Only a
      // step without an end is summed up from those calls.
      const step =
        finished.find((candidate) => candidate.stepNumber === stepNumber) ??
        describeUnfinishedStep(modelCalls.filter((call) => call.stepNumber === stepNumber));
      const toolCalls = calls.filter((call) => call.stepNumber === stepNumber);
      return {
        cost: step["kestrune.step.cost_usd"],
        commitStatus: "committed",
        modelResponse: {
          latencyMs: step.latencyMs,
          toolCalls: toolCalls.map((call) => ({
            toolCallId: call["gen_ai.tool.call.id"],
            args: call["gen_ai.tool.call.arguments"],
          })),
        },
        toolResults: toolCalls.map((call) => findResult(call, results)),
      };
    });
}

// The model had answered and was paid for, but its tools had not ended.
function describeUnfinishedStep(
  modelCalls: readonly z.output<typeof ModelCallSchema>[],
): Omit<z.output<typeof StepSchema>, "stepNumber"> {
  // Two calls of 800 and 1,200 ms give a latency of 2,000 ms. A step known only by its tool calls
  // gets 0 for both.
  return {
    latencyMs: modelCalls.reduce((sum, { durationMs }) => sum + durationMs, 0),
    "kestrune.step.cost_usd": modelCalls.reduce((sum, call) => sum + costOf(call), 0),
  };
}

function costOf(call: z.output<typeof ModelCallSchema>): number {
  const pricing = findModelPricing(call["gen_ai.request.model"]);
  const promptTokens = call["gen_ai.usage.input_tokens"];
  const completionTokens = call["gen_ai.usage.output_tokens"];
  // A model without known pricing adds nothing, so the total can be lower than what was spent.
  return pricing ? priceRequest(pricing, { promptTokens, completionTokens }) : 0;
}

function findResult(
  call: z.output<typeof ToolCallSchema>,
  results: readonly z.output<typeof ToolResultSchema>[],
): JournalToolResult {
  const { "gen_ai.tool.call.id": toolCallId, "gen_ai.tool.name": toolName } = call;
  // If several results have the same call id, the first one counts.
  const found = results.find((result) => result["gen_ai.tool.call.id"] === toolCallId);
  if (!found) return { toolCallId, toolName, result: null, error: UNFINISHED_CALL, durationMs: 0 };
  // Used only if the call failed; a message on a successful result is ignored and its error is
  // null.
  const error = found["kestrune.tool.error_message"] ?? FAILED_CALL;
  return {
    toolCallId,
    toolName: found["gen_ai.tool.name"],
    result: found["gen_ai.tool.call.result"],
    error: found["kestrune.tool.success"] ? null : error,
    durationMs: found["kestrune.tool.duration_ms"],
  };
}

/**
 * Parses the events of one type, in their order, and skips those that don't fit: of three with one
 * damaged, two come back. The refs of the event itself replace any in its data.
 */
function read<Data>(events: readonly QueryEventDto[], type: string, schema: z.ZodType<Data>): Data[] {
  return (
    events
      .filter((event) => event.type === type)
      // What is damaged tells nothing.
      .flatMap(({ data, refs }) => schema.safeParse({ ...data, refs }).data ?? [])
  );
}
