import { isRecord } from "../../../../../../shared/values.ts";
import { type HasTool, readOnBy, tellPart } from "../../../vault-query/reading/tell-part.ts";
import { escapeVaultTexts } from "../../../vault-query/tool-results/escape-vault-texts.ts";
import { ESCAPED_RESULT_VERSION } from "../../../vault-query/tool-results/project-escaped-result.ts";
import type { ProjectedToolResult } from "../../../vault-query/tool-results/projected-tool-result.ts";

/**
 * The text of a file stays as it is: an agent that changes or copies it would else write down our entities. What is kept
 * of the answer doesn't hold the file.
 */
export function projectWorkspaceFile(result: unknown, hasTool: HasTool): ProjectedToolResult | undefined {
  if (!isRecord(result)) return undefined;
  const { content, nextOffset, ...description } = result;
  const { workspaceId, logicalPath } = result;
  const rest = `workspaceId ${workspaceId}, logicalPath ${logicalPath}, offset ${nextOffset}`;
  const readsOn = readOnBy(hasTool, "fs.workspace.read", rest);
  const shown = nextOffset === undefined ? content : tellPart(String(content), { goesOn: true, readsOn });
  // First, so that a model with little room reads of the file, not of where it lies.
  const structuredContent = { content: shown, ...escapeVaultTexts(description) };
  return {
    structuredContent,
    text: JSON.stringify(structuredContent),
    _meta: { projectionVersion: ESCAPED_RESULT_VERSION },
  };
}
