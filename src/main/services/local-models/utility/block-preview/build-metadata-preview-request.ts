import {
  MAX_PREVIEW_CHARS,
  PREVIEW_OUTPUT_TOKENS,
  PREVIEW_TIMEOUT_MS,
} from "../../../../../../shared/actions/block-preview-limits.ts";
import { estimateTokens } from "../../../../libs/estimate-tokens.ts";
import type { ActionInvocationContext } from "../../../action-registry/action-definition.ts";
import type { LocalUtilityRequest } from "../utility-request.ts";

const INSTRUCTIONS = [
  "Generate a compact metadata preview for the provided blocks.",
  "Return exactly one JSON object with keys: title, summary, labels, kind.",
  "title: concise 4-10 words.",
  "summary: one or two short sentences.",
  "labels: 2-6 short lowercase labels.",
  "kind: one short category.",
  "Do not return markdown, code fences, explanations, or additional keys.",
].join(" ");

export function buildMetadataPreviewRequest(
  text: string,
  vaultId: string,
  { ctx, executionId, runExecutionId, surface = "in-app", abortSignal }: ActionInvocationContext,
): LocalUtilityRequest {
  return {
    taskKind: "metadata",
    priority: "foreground",
    input: {
      text,
      contentType: "plain_text",
      maxChars: MAX_PREVIEW_CHARS,
      estimatedTokens: estimateTokens(text),
    },
    output: { kind: "json_object", schemaName: "block-ai-metadata-preview" },
    instructions: INSTRUCTIONS,
    resourceLimits: {
      maxInputChars: MAX_PREVIEW_CHARS,
      maxOutputTokens: PREVIEW_OUTPUT_TOKENS,
      timeoutMs: PREVIEW_TIMEOUT_MS,
      abortSignal,
    },
    modelSource: { kind: "configured-embedded-gguf" },
    trace: {
      runId: runExecutionId,
      executionId: runExecutionId,
      invocationId: executionId,
      actionId: "block.previewAiMetadata",
      actorId: ctx.actorId,
      vaultId,
      surface,
    },
    metadata: { surface: "datagrid", previewOnly: true },
  };
}
