import { isRecord } from "../../../../../../shared/values.ts";
import { escapeVaultTexts } from "../../../vault-query/tool-results/escape-vault-texts.ts";
import { ESCAPED_RESULT_VERSION } from "../../../vault-query/tool-results/project-escaped-result.ts";
import type { ProjectedToolResult } from "../../../vault-query/tool-results/projected-tool-result.ts";

/**
 * The text of a file stays as it is: an agent that changes or copies it would else write down our entities. What is kept
 * of the answer doesn't hold the file.
 */
export function projectWorkspaceFile(result: unknown): ProjectedToolResult | undefined {
  if (!isRecord(result)) return undefined;
  const { content, ...description } = result;
  const structuredContent = { ...escapeVaultTexts(description), content };
  return {
    structuredContent,
    text: JSON.stringify(structuredContent),
    _meta: { projectionVersion: ESCAPED_RESULT_VERSION },
  };
}
