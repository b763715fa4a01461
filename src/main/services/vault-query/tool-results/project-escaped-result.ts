import { isRecord } from "../../../libs/parse-record.ts";
import { escapeVaultTexts } from "./escape-vault-texts.ts";
import type { ProjectedToolResult } from "./projected-tool-result.ts";

/** For answers that a model can read as they are, but for the texts from the vault in them. */
export function projectEscapedResult(result: unknown): ProjectedToolResult | undefined {
  if (!isRecord(result)) return undefined;
  const structuredContent = escapeVaultTexts(result);
  return {
    structuredContent,
    text: JSON.stringify(structuredContent),
    _meta: { canonicalResult: result, projectionVersion: "escaped-result.v1" },
  };
}
