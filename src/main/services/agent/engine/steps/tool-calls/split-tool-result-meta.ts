/*
 * Separates what a tool tells the model from what it tells the application under _meta. The
 * receipt gets a field of its own, and the rest of _meta becomes privateMeta, which is left out
 * when nothing remains.
 */
import { isRecord, type PlainRecord } from "../../../../../../../shared/values.ts";
import type { InvocationReceipt } from "../../../../receipts/invocation-receipt.ts";

export interface SplitToolResult {
  readonly modelVisible: unknown;
  readonly invocationReceipt?: InvocationReceipt;
  /** What else the tool tells the application alone. */
  readonly privateMeta?: PlainRecord;
}

export function splitToolResultMeta(result: unknown): SplitToolResult {
  if (!isRecord(result) || !("_meta" in result)) return { modelVisible: result };
  const { _meta, ...modelVisible } = result;
  // A _meta that is no record is dropped, not handed to the model.
  if (!isRecord(_meta)) return { modelVisible };
  const { invocationReceipt, ...privateMeta } = _meta;
  return {
    modelVisible,
    ...(invocationReceipt !== undefined && { invocationReceipt: invocationReceipt as InvocationReceipt }),
    ...(Object.keys(privateMeta).length > 0 && { privateMeta }),
  };
}
