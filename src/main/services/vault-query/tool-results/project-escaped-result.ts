import { isRecord } from "../../../../../shared/values.ts";
import { escapeVaultTexts } from "./escape-vault-texts.ts";
import type { ProjectedToolResult } from "./projected-tool-result.ts";

/** The text of such an answer says the same as its structured content. */
export const ESCAPED_RESULT_VERSION = "escaped-result.v1";

/** For answers that a model can read as they are, but for the texts from the vault in them. */
export function projectEscapedResult(result: unknown): ProjectedToolResult | undefined {
  if (!isRecord(result)) return undefined;
  const structuredContent = escapeVaultTexts(result);
  return {
    structuredContent,
    text: JSON.stringify(structuredContent),
    _meta: { canonicalResult: result, projectionVersion: ESCAPED_RESULT_VERSION },
  };
}
