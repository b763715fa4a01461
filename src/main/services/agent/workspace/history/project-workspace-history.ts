import { isRecord } from "../../../../../../shared/values.ts";
import { ESCAPED_RESULT_VERSION } from "../../../vault-query/tool-results/project-escaped-result.ts";
import type { ProjectedToolResult } from "../../../vault-query/tool-results/projected-tool-result.ts";

/** Texts and paths stay as they are: an agent that brings a file back would else write down our entities. */
export function projectWorkspaceHistory(result: unknown): ProjectedToolResult | undefined {
  if (!isRecord(result)) return undefined;
  return {
    structuredContent: result,
    text: JSON.stringify(result),
    _meta: { projectionVersion: ESCAPED_RESULT_VERSION },
  };
}
