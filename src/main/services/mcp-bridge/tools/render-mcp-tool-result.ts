import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import type { HasTool } from "../../vault-query/reading/tell-part.ts";
import { escapeVaultTexts } from "../../vault-query/tool-results/escape-vault-texts.ts";
import type { AnswerForModels } from "../../vault-query/tool-results/projected-tool-result.ts";
import type { McpToolResult } from "./mcp-tool-result.ts";

/** An action's answer as an AI program outside may read it. */
export function renderMcpToolResult(
  data: unknown,
  forModels: AnswerForModels | undefined,
  hasTool: HasTool,
): McpToolResult {
  if (isMcpResult(data)) {
    const { content, structuredContent, _meta } = escapeVaultTexts(data);
    return {
      content,
      ...(isRecord(structuredContent) && { structuredContent }),
      ...(isRecord(_meta) && { _meta }),
    };
  }
  const projected = forModels?.project(data, hasTool);
  if (!projected) return { content: toContent(JSON.stringify(escapeVaultTexts(data)) ?? "") };
  const { structuredContent, text } = projected;
  // The whole answer stays here: receipts and files hold more than leaves the application.
  const { canonicalResult, fullRecordsByBlockId, ..._meta } = projected._meta;
  return { structuredContent, content: toContent(text), _meta };
}

/** Some actions answer in the protocol's own form. */
function isMcpResult(data: unknown): data is PlainRecord & { readonly content: readonly PlainRecord[] } {
  if (!isRecord(data) || !Array.isArray(data.content) || data.content.length === 0) return false;
  return data.content.every(
    (item) => isRecord(item) && item.type === "text" && typeof item.text === "string",
  );
}

function toContent(text: string): McpToolResult["content"] {
  return [{ type: "text", text }];
}
