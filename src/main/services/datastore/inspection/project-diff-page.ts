import { isRecord, recordOf } from "../../../../../shared/values.ts";
import { projectEscapedResult } from "../../vault-query/tool-results/project-escaped-result.ts";
import type { ProjectedToolResult } from "../../vault-query/tool-results/projected-tool-result.ts";

/** Models read no metadata of blocks: what was crossed out reads there as if it still held. */
export function projectDiffPage(result: unknown): ProjectedToolResult | undefined {
  if (!isRecord(result) || !Array.isArray(result.rows)) return projectEscapedResult(result);
  const rows = result.rows.map((row) => ({ ...recordOf(row), metadata: undefined }));
  const projected = projectEscapedResult({ ...result, rows });
  return projected && { ...projected, _meta: { ...projected._meta, canonicalResult: result } };
}
