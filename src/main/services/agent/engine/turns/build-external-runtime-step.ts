/*
 * Casts a whole turn of an outside program into one journal step. The tools are walked twice: once
 * for the calls of the model response and once for the tool results. Both lists keep the same
 * order, share toolCallId and take the vendor's ids from the same helper, so they can be matched.
 * The status decides whether the step counts as committed and whether it holds the answer's text.
 * Nothing is stored here; whoever asks for the step passes it on.
 */
import { digestOf } from "../../memory/digest.ts";
import { NO_USAGE } from "../../memory/journal/agent-run.ts";
import type { AgentStep, StepToolResult } from "../../memory/journal/agent-step.ts";
import type { CitationProjection } from "../chat/merge-citation-projections.ts";
import {
  type ExternalRuntimeTool,
  type ExternalRuntimeTurnPersistenceInput,
  measureExternalRuntimeTurn,
} from "./external-runtime-turn.ts";

/** The only step by which the journal knows a turn of a program outside. */
export function buildExternalRuntimeStep(
  input: ExternalRuntimeTurnPersistenceInput,
  text: string,
  projection?: CitationProjection,
): AgentStep {
  // A missing hash becomes null, not undefined: JSON.stringify drops undefined keys, and the
  // digest below would then be taken of a different text.
  const { providerKind, externalRuntimeInstanceId, scopeLockHash = null, tools, approvals } = input;
  const isCompleted = input.status === "completed";
  // Calls of search, read and search again give toolsAvailable ["read", "search"], while toolCalls
  // still lists all three.
  const toolNames = tools.map(({ toolName }) => toolName).filter(Boolean);
  // Its JSON text is digested in place of a system prompt. Keys are written in this order, so
  // moving or renaming one changes the hash for the same runtime.
  const runtime = { kind: "external-runtime", providerKind, externalRuntimeInstanceId, scopeLockHash };
  // A failed or cancelled turn keeps its tool calls and results, but its text is null and it
  // counts as rolled back.
  return {
    stepNumber: 0,
    timestamp: new Date(input.startedAt).toISOString(),
    modelRequest: {
      model: input.model ?? `external:${externalRuntimeInstanceId}`,
      provider: providerKind,
      messageCount: 1,
      toolsAvailable: [...new Set(toolNames)].sort(),
      systemPromptHash: digestOf(JSON.stringify(runtime)),
    },
    modelResponse: {
      text: isCompleted ? text : null,
      toolCalls: tools.map((tool) => ({
        toolCallId: tool.toolCallId,
        toolName: tool.toolName,
        args: { externalRuntimeProvider: providerKind, externalRuntimeInstanceId, ...readVendorRefs(tool) },
      })),
      usage: NO_USAGE,
      finishReason: input.terminalReason,
      latencyMs: measureExternalRuntimeTurn(input),
      ...(projection && { promptProjection: projection }),
    },
    toolResults: tools.map(toStepToolResult),
    approvals: Object.fromEntries(approvals.map(({ approvalId, status }) => [approvalId, status])),
    commitStatus: isCompleted ? "committed" : "rolled_back",
  };
}

/**
 * An error of the tool's own wins, even an empty one. Without it, success false gives the general
 * message, while a success that nobody reported stays null and isn't taken for a failure.
 */
function toStepToolResult(tool: ExternalRuntimeTool): StepToolResult {
  const { toolCallId, toolName, status = null, success = null, durationMs = 0, output, privateMeta } = tool;
  return {
    toolCallId,
    toolName,
    durationMs,
    result: { status, success, ...readVendorRefs(tool), ...(output !== undefined && { output }) },
    error: tool.error ?? (success === false ? "External tool failed" : null),
    ...(privateMeta !== undefined && { privateMeta }),
  };
}

/**
 * Ids that are missing become null, so that each of the three keys is still there once the step is
 * written as JSON.
 */
function readVendorRefs({ vendorCallId, vendorItemId, vendorTurnId }: ExternalRuntimeTool) {
  return {
    vendorCallId: vendorCallId ?? null,
    vendorItemId: vendorItemId ?? null,
    vendorTurnId: vendorTurnId ?? null,
  };
}
