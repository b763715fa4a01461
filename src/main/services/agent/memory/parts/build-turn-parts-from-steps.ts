import type { TurnPart } from "../../../../../../shared/agent/turn-parts.ts";
import { isRecord } from "../../../../../../shared/values.ts";
import type { AgentStep } from "../journal/agent-step.ts";
import { TurnPartsBuilder } from "./turn-parts-builder.ts";

/** What a finished run wrote and did. Its thoughts are in no journal. */
export function buildTurnPartsFromSteps(
  executionId: string,
  steps: readonly Pick<AgentStep, "modelResponse" | "toolResults">[],
  closingWords = "",
): TurnPart[] {
  const builder = new TurnPartsBuilder(executionId);
  for (const { modelResponse, toolResults } of steps) {
    builder.text(modelResponse.text ?? "");
    const errors = new Map(toolResults.map(({ toolCallId, error }) => [toolCallId, error]));
    const called = new Set<string>();
    for (const { toolCallId, toolName, args } of modelResponse.toolCalls) {
      builder.toolCall(toolCallId, toolName, isRecord(args) ? args : {});
      const error = errors.get(toolCallId);
      if (error === undefined) continue;
      builder.toolResult(toolCallId, error === null, error ?? undefined);
      called.add(toolCallId);
    }
    for (const { toolCallId, error } of toolResults) {
      if (!called.has(toolCallId)) builder.toolResult(toolCallId, error === null, error ?? undefined);
    }
  }
  builder.text(closingWords);
  return builder.toOrderedParts();
}
