import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import { type HasTool, tellPart } from "../reading/tell-part.ts";
import { projectEscapedResult } from "./project-escaped-result.ts";
import type { ProjectedToolResult } from "./projected-tool-result.ts";
import { byDocument, byWholeBlock } from "./read-on-tools.ts";

/** With these the window decides how to draw a block. */
const OF_WINDOW = { shape: undefined, propertyFlags: undefined, display_metadata: undefined } as const;

/** Of blocks whose source doesn't tell when they were written. */
const NO_TIME = new Date(0).toISOString();

/** The excerpt of a block only repeats its text, and so does what its source wrote. */
export function projectBlockDetails(result: unknown, hasTool: HasTool): ProjectedToolResult | undefined {
  if (!isRecord(result) || !Array.isArray(result.blocks)) return undefined;
  const blocks = result.blocks.map((block) => (isRecord(block) ? describeBlock(block, hasTool) : block));
  const projected = projectEscapedResult({ ...result, blocks });
  return projected && { ...projected, _meta: { ...projected._meta, canonicalResult: result } };
}

function describeBlock(block: PlainRecord, hasTool: HasTool): PlainRecord {
  const { id, content, rest, excerpt, createdAt, modifiedAt, meta, ...others } = block;
  const readsOn = (rest === "here" ? byWholeBlock : byDocument)(hasTool, Number(id));
  return {
    ...others,
    id,
    content: tellPart(String(content), { goesOn: rest !== undefined, readsOn }),
    ...(createdAt !== NO_TIME && { createdAt }),
    ...(modifiedAt !== NO_TIME && { modifiedAt }),
    ...(isRecord(meta) && { meta: { ...meta, ...OF_WINDOW, rawContent: undefined } }),
  };
}
