import { isRecord } from "../../../../../../shared/values.ts";
import { type HasTool, readOnBy, tellPart } from "../../../vault-query/reading/tell-part.ts";
import { ESCAPED_RESULT_VERSION } from "../../../vault-query/tool-results/project-escaped-result.ts";
import type { ProjectedToolResult } from "../../../vault-query/tool-results/projected-tool-result.ts";

/** Texts and paths stay as they are: an agent that brings a file back would else write down our entities. */
export function projectWorkspaceHistory(result: unknown, hasTool: HasTool): ProjectedToolResult | undefined {
  if (!isRecord(result) || !Array.isArray(result.blocks)) return undefined;
  const tellRest = (text: string, input: string) =>
    tellPart(text, {
      goesOn: true,
      readsOn: readOnBy(hasTool, "fs.workspace.history", `targetSequence ${result.targetSequence}, ${input}`),
    });
  const blocks = result.blocks.map((block) =>
    block.truncated ? { ...block, content: tellRest(block.content, "a higher maxBytesPerBlock") } : block,
  );
  const structuredContent = {
    ...result,
    blocks,
    ...(result.truncated === true && { rest: tellRest("", "a higher limit or the path of one file") }),
  };
  return {
    structuredContent,
    text: JSON.stringify(structuredContent),
    _meta: { projectionVersion: ESCAPED_RESULT_VERSION },
  };
}
