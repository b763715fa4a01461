import { isRecord } from "../../../libs/parse-record.ts";
import { projectEscapedResult } from "./project-escaped-result.ts";
import type { ProjectedToolResult } from "./projected-tool-result.ts";

/** The excerpt of a block only repeats its text. */
export function projectBlockDetails(result: unknown): ProjectedToolResult | undefined {
  if (!isRecord(result) || !Array.isArray(result.blocks)) return undefined;
  const blocks = result.blocks.map((block) => (isRecord(block) ? { ...block, excerpt: undefined } : block));
  const projected = projectEscapedResult({ ...result, blocks });
  return projected && { ...projected, _meta: { ...projected._meta, canonicalResult: result } };
}
