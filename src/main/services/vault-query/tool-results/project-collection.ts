import { isRecord } from "../../../../../shared/values.ts";
import { projectEscapedResult } from "./project-escaped-result.ts";
import type { ProjectedToolResult } from "./projected-tool-result.ts";

/** The receipt names every source that the caller may read, and nothing that a model has to know. */
export function projectCollection(result: unknown): ProjectedToolResult | undefined {
  if (!isRecord(result)) return undefined;
  const { receipt, ...collection } = result;
  const projected = projectEscapedResult(collection);
  return projected && { ...projected, _meta: { ...projected._meta, canonicalResult: result } };
}
