import { isRecord } from "../../../../../shared/values.ts";
import { projectEscapedResult } from "./project-escaped-result.ts";
import type { ProjectedToolResult } from "./projected-tool-result.ts";

/** With these the window decides how to draw a block. */
const OF_WINDOW = { shape: undefined, propertyFlags: undefined, display_metadata: undefined } as const;

/** The excerpt of a block only repeats its text, and so does what its source wrote. */
export function projectBlockDetails(result: unknown): ProjectedToolResult | undefined {
  if (!isRecord(result) || !Array.isArray(result.blocks)) return undefined;
  const blocks = result.blocks.map((block) =>
    isRecord(block)
      ? {
          ...block,
          excerpt: undefined,
          ...(isRecord(block.meta) && { meta: { ...block.meta, ...OF_WINDOW, rawContent: undefined } }),
        }
      : block,
  );
  const projected = projectEscapedResult({ ...result, blocks });
  return projected && { ...projected, _meta: { ...projected._meta, canonicalResult: result } };
}
