/*
 * Turns a stored step into one event for the model call and one for each tool result. The tool
 * events take their parent id and timestamp from the model call, so that one has to be described
 * first. Missing or unreadable JSON does not stop the step: names become "unknown", counts become
 * 0 and optional details are left out.
 */
import type { ActivityEvent } from "../../../../../shared/observability/thread-activity-feed.ts";
import { isRecord, type PlainRecord, parseRecord, recordOf } from "../../../../../shared/values.ts";
import { computeModelCost } from "../metrics/compute-model-cost.ts";
import { toCostPrecision } from "../metrics/rounding.ts";
import type { StepEventRow } from "./activity-rows.ts";
import { parseJson } from "./parse-json.ts";
import { numberOf, onlyPresent, textOrUndefined } from "./read-fields.ts";

/** One call of a model, followed by the tools that it called. */
export function stepToActivityEvents(row: StepEventRow): ActivityEvent[] {
  const generation = describeGeneration(row);
  const calls = parseJson(row.tool_results);
  // The position in the stored list goes into the tool's id, so the same row gives the same ids
  // each time: "run:step-1" has "run:step-1:tool-0" as its first tool.
  return [
    generation,
    ...(Array.isArray(calls) ? calls : []).map((call, position) =>
      describeToolCall(generation, position, recordOf(call)),
    ),
  ];
}

function describeGeneration(row: StepEventRow): ActivityEvent {
  const request = parseRecord(row.model_request);
  const response = parseRecord(row.model_response) ?? {};
  const usage = recordOf(response.usage);
  const model = textOrUndefined(request?.model) ?? "unknown";
  const input = numberOf(usage.promptTokens);
  const output = numberOf(usage.completionTokens);
  // The total is taken as it was recorded and not added up from input and output. Without it the
  // summary names only the model.
  const totalTokens = numberOf(usage.totalTokens);
  // Any other commit status, null included, counts as a success.
  const isRolledBack = row.commit_status === "rolled_back";
  const { totalCost } = computeModelCost(model, input, output, numberOf(usage.cachedTokens));
  // A duration or cost that rounds to 0 is left out below: a latency of 0.4 becomes 0 and then
  // undefined.
  return {
    id: `${row.run_id}:step-${row.step_number}`,
    type: "model_generation",
    timestamp: row.timestamp,
    summary: totalTokens > 0 ? `${model} (${totalTokens} tokens)` : `${model} call`,
    status: isRolledBack ? "error" : "success",
    depth: 0,
    metadata: {
      type: "model_generation",
      model,
      provider: textOrUndefined(request?.provider) ?? "unknown",
      tokens: { input, output, ...readFurtherTokens(usage) },
      finishReason: textOrUndefined(response.finishReason) ?? "unknown",
    },
    ...onlyPresent({
      durationMs: Math.round(numberOf(response.latencyMs)) || undefined,
      input: request,
      output: response.text,
      error: isRolledBack ? { message: "Step rolled back" } : undefined,
      cost: toCostPrecision(totalCost) || undefined,
    }),
  };
}

/**
 * These counts appear only if they were recorded, so a recorded 0 can be told from a missing one.
 */
function readFurtherTokens({ reasoningTokens, cachedTokens }: PlainRecord) {
  return {
    ...(reasoningTokens !== undefined && { reasoning: numberOf(reasoningTokens) }),
    ...(cachedTokens !== undefined && { cached: numberOf(cachedTokens) }),
  };
}

function describeToolCall(
  { id: parentId, timestamp }: ActivityEvent,
  position: number,
  { toolName, result, error }: PlainRecord,
): ActivityEvent {
  const name = textOrUndefined(toolName) ?? "unknown";
  // The check is not for truthiness, because an empty error text still means that the call failed.
  const hasFailed = error !== undefined && error !== null;
  // An error that is a record is written as JSON, since String would give only "[object Object]".
  return {
    id: `${parentId}:tool-${position}`,
    type: "tool_call",
    timestamp,
    summary: `Tool: ${name}`,
    status: hasFailed ? "error" : "success",
    parentId,
    depth: 1,
    metadata: { type: "tool_call", toolId: name, toolName: name },
    ...onlyPresent({
      output: result,
      error: hasFailed ? { message: isRecord(error) ? JSON.stringify(error) : String(error) } : undefined,
    }),
  };
}
