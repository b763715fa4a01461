/*
 * Turns the results of a step into the one message in which the model reads them. A failure
 * becomes its error text, anything else the form that the tool gives it or plain JSON. The parts
 * are prepared side by side but keep the order of the results.
 */
import type { JSONValue, ToolModelMessage, ToolResultPart, ToolSet } from "ai";
import { toReadableJson } from "../../../../receipts/receipt-value.ts";
import type { StepToolCall, StepToolResult } from "../../../memory/journal/agent-step.ts";
import type { ProviderToolCallPlan } from "../../../tools/search/provider-tool-call-plan.ts";

/** What the model reads of its tools' results. */
export async function toToolMessage(
  calls: readonly StepToolCall[],
  results: readonly StepToolResult[],
  {
    strategy,
    metaToolNames,
    modelTools,
  }: Pick<ProviderToolCallPlan, "strategy" | "metaToolNames" | "modelTools">,
  tools: Readonly<ToolSet>,
): Promise<ToolModelMessage> {
  // With other strategies this is empty, and searches are treated like any other tool.
  const searchNames = strategy === "openai-client" ? metaToolNames : [];
  // A tool's toModelOutput also gets the arguments, which only the call has.
  const inputs = new Map(calls.map(({ toolCallId, args }) => [toolCallId, args]));
  const content = await Promise.all(
    results.map(async (result): Promise<ToolResultPart> => {
      const { toolCallId, toolName } = result;
      // This provider takes nothing but tools for the answer of a search.
      const output = searchNames.includes(toolName)
        ? ({ type: "json", value: toPlainJson(result.result ?? { tools: [] }) } as const)
        : await toOutput(result, inputs.get(toolCallId), tools[toolName] ?? modelTools[toolName]);
      return { type: "tool-result", toolCallId, toolName, output };
    }),
  );
  return { role: "tool", content };
}

async function toOutput(
  { toolCallId, result, error }: StepToolResult,
  input: unknown,
  tool: ToolSet[string] | undefined,
): Promise<ToolResultPart["output"]> {
  // Checked first, so toModelOutput isn't asked about the null result of a failed call.
  if (error !== null) return { type: "error-text", value: error };
  const output = (await tool?.toModelOutput?.({ toolCallId, input, output: result })) ?? {
    type: "json" as const,
    value: result as JSONValue,
  };
  // JSON from toModelOutput can hold such values as well, so it is made plain on both ways.
  return output.type === "json" ? { ...output, value: toPlainJson(output.value) } : output;
}

/** Actions also answer with dates, large numbers and raw bytes. */
function toPlainJson(value: unknown): JSONValue {
  return JSON.parse(toReadableJson(value) ?? "null");
}
