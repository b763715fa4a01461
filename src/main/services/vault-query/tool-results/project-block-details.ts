import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import { type HasTool, tellPart } from "../reading/tell-part.ts";
import { withKnownTimes } from "./known-times.ts";
import { projectEscapedResult } from "./project-escaped-result.ts";
import type { ProjectedToolResult } from "./projected-tool-result.ts";
import { byDocument, byWholeBlock } from "./read-on-tools.ts";

/** With these the window decides how to draw a block. */
const OF_WINDOW = { shape: undefined, propertyFlags: undefined, display_metadata: undefined } as const;

/** The excerpt of a block only repeats its text, and so does what its source wrote. */
export function projectBlockDetails(result: unknown, hasTool: HasTool): ProjectedToolResult | undefined {
  if (!isRecord(result) || !Array.isArray(result.blocks)) return undefined;
  const blocks = result.blocks.map((block) => (isRecord(block) ? describeBlock(block, hasTool) : block));
  const projected = projectEscapedResult({ ...result, blocks });
  return projected && { ...projected, _meta: { ...projected._meta, canonicalResult: result } };
}

function describeBlock(block: PlainRecord, hasTool: HasTool): PlainRecord {
  const { id, content, rest, excerpt, meta, ...others } = withKnownTimes(block);
  const readsOn = (rest === "here" ? byWholeBlock : byDocument)(hasTool, Number(id));
  return {
    ...others,
    id,
    content: tellPart(String(content), { goesOn: rest !== undefined, readsOn }),
    ...(isRecord(meta) && { meta: { ...meta, ...OF_WINDOW, rawContent: undefined } }),
  };
}
