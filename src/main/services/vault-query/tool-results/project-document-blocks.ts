import { isRecord } from "../../../../../shared/values.ts";
import { projectEscapedResult } from "./project-escaped-result.ts";
import type { ProjectedToolResult } from "./projected-tool-result.ts";

/** Of each paragraph its name, by which it is changed, and its text: that stands in it twice, beside much for the window. */
export function projectDocumentBlocks(result: unknown): ProjectedToolResult | undefined {
  if (!isRecord(result) || !Array.isArray(result.blocks)) return undefined;
  const blocks = result.blocks.filter(isRecord).map(({ sourceUid, markdown, content }) => {
    return { sourceUid, markdown: markdown || content };
  });
  const projected = projectEscapedResult({ blocks, documents: result.documents });
  return projected && { ...projected, _meta: { ...projected._meta, canonicalResult: result } };
}
