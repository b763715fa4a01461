import type { JSONValue } from "ai";
import { isRecord, type PlainRecord } from "../../../../libs/parse-record.ts";
import type { InvocationReceipt } from "../../../receipts/invocation-receipt.ts";
import { projectToolResult } from "../../../vault-query/tool-results/project-tool-result.ts";

/** What a call of a tool comes back with. Whoever runs the model keeps `_meta` for the application. */
export interface BridgedToolResult extends PlainRecord {
  readonly _meta: PlainRecord & {
    /** Why there is no result. */
    readonly errorMessage?: string;
    readonly invocationReceipt?: InvocationReceipt;
  };
}

/** An action's answer as a model may read it. */
export function renderToolResult(actionId: string, data: unknown): BridgedToolResult {
  const projected = projectToolResult(actionId, data);
  if (projected) {
    const { structuredContent, text } = projected;
    // The receipt has the whole answer, as far as it is kept.
    const { canonicalResult, fullRecordsByBlockId, ...meta } = projected._meta;
    return { structuredContent, text, _meta: meta };
  }
  if (!isRecord(data)) return { result: data ?? null, _meta: {} };
  return { ...data, _meta: isRecord(data._meta) ? data._meta : {} };
}

export function renderToolFailure(errorMessage: string): BridgedToolResult {
  return { error: errorMessage, _meta: { errorMessage } };
}

/** What the model reads of it, whether or not somebody has taken `_meta` off before. */
export function toModelOutput({ output }: { readonly output: Partial<BridgedToolResult> }) {
  const { _meta, ...visible } = output;
  if (_meta?.errorMessage !== undefined) return { type: "error-text" as const, value: _meta.errorMessage };
  return { type: "json" as const, value: visible as JSONValue };
}
