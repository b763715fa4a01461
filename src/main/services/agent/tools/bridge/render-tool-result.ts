import type { JSONValue } from "ai";
import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import type { ActionDefinition } from "../../../action-registry/action-definition.ts";
import type { InvocationReceipt } from "../../../receipts/invocation-receipt.ts";
import type { HasTool } from "../../../vault-query/reading/tell-part.ts";
import { escapeVaultTexts } from "../../../vault-query/tool-results/escape-vault-texts.ts";
import { ESCAPED_RESULT_VERSION } from "../../../vault-query/tool-results/project-escaped-result.ts";

/** What a call of a tool comes back with. Whoever runs the model keeps `_meta` for the application. */
export interface BridgedToolResult extends PlainRecord {
  readonly _meta: PlainRecord & {
    /** Why there is no result. */
    readonly errorMessage?: string;
    readonly invocationReceipt?: InvocationReceipt;
  };
}

type ReadAction = Pick<ActionDefinition, "forModels">;

/** An action's answer as a model may read it. */
export function renderToolResult(
  { forModels }: ReadAction,
  data: unknown,
  hasTool: HasTool,
): BridgedToolResult {
  const projected = forModels?.project(data, hasTool);
  if (!projected) {
    const { _meta, ...visible } = isRecord(data) ? data : { result: data ?? null };
    return { ...escapeVaultTexts(visible), _meta: isRecord(_meta) ? _meta : {} };
  }
  const { structuredContent, text } = projected;
  // The receipt has the whole answer, as far as it is kept.
  const { canonicalResult, fullRecordsByBlockId, ...meta } = projected._meta;
  if (meta.projectionVersion === ESCAPED_RESULT_VERSION) return { structuredContent, _meta: meta };
  return { structuredContent, text, _meta: meta };
}

/** Errors quote names and texts from the vault. */
export function renderToolFailure(message: string): BridgedToolResult {
  const errorMessage = escapeVaultTexts(message);
  return { error: errorMessage, _meta: { errorMessage } };
}

/** What the model reads of an action's answer, whether or not somebody has taken `_meta` off before. */
export function toModelOutput({ forModels }: ReadAction, { _meta, ...visible }: Partial<BridgedToolResult>) {
  if (_meta?.errorMessage !== undefined) return { type: "error-text" as const, value: _meta.errorMessage };
  const form = forModels?.readAs;
  const { text } = visible;
  if (form === "text" && typeof text === "string") return { type: "text" as const, value: text };
  const { structuredContent } = visible;
  const value = form === "structuredContent" && structuredContent ? { structuredContent } : visible;
  return { type: "json" as const, value: value as JSONValue };
}
