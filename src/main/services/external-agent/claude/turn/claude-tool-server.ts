import { randomUUID } from "node:crypto";
import type { McpSdkServerConfigWithInstance } from "@anthropic-ai/claude-agent-sdk";
import { ExternalAgentEventType } from "../../../../../../shared/agent/external-agent-event-type.ts";
import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import { type McpTextContent, toErrorResult } from "../../../mcp-bridge/tools/mcp-tool-result.ts";
import type {
  ExternalTool,
  ExternalToolBridge,
  ExternalToolResult,
} from "../../runtime/external-runtime-adapter.ts";
import { toZodShape } from "./to-zod-schema.ts";

export type EmitClaudeEvent = (type: ExternalAgentEventType, fields: Readonly<PlainRecord>) => void;

type ShapedResult = {
  readonly content: { readonly type: "text"; readonly text: string }[];
  readonly structuredContent?: PlainRecord;
  readonly isError?: boolean;
};

export const CLAUDE_TOOL_SERVER = "kestrune";

// Of longer results the program keeps all but the beginning in a file, which it may not read here.
const MAX_RESULT_CHARACTERS = 500_000;

/** How the program calls a tool of the vault. */
export const toClaudeToolName = (name: string): string => `mcp__${CLAUDE_TOOL_SERVER}__${name}`;

/** Offers the vault's tools to the program, within the application. */
export async function createClaudeToolServer(
  tools: readonly ExternalTool[],
  toolBridge: ExternalToolBridge | undefined,
  emit: EmitClaudeEvent,
): Promise<McpSdkServerConfigWithInstance> {
  const { createSdkMcpServer, tool } = await import("@anthropic-ai/claude-agent-sdk");
  return createSdkMcpServer({
    name: CLAUDE_TOOL_SERVER,
    version: "0.1.0",
    alwaysLoad: true,
    instructions: "Use these tools only for scoped Kestrune vault search and retrieval.",
    tools: tools.map(({ name, description, inputSchema, sideEffectClass }) => {
      const offered = tool(
        name,
        description,
        toZodShape(inputSchema),
        (args) => callTool(name, isRecord(args) ? args : {}, toolBridge, emit),
        { alwaysLoad: true, annotations: describeSideEffects(sideEffectClass) },
      );
      return {
        ...offered,
        _meta: { ...offered._meta, "anthropic/maxResultSizeChars": MAX_RESULT_CHARACTERS },
      };
    }),
  });
}

async function callTool(
  toolName: string,
  args: PlainRecord,
  toolBridge: ExternalToolBridge | undefined,
  emit: EmitClaudeEvent,
): Promise<ShapedResult> {
  const call = { toolName, toolCallId: `${toolName}:${randomUUID()}` };
  emit(ExternalAgentEventType.TOOL_REQUESTED, { ...call, args });
  const answer = await toolBridge?.callTool(toolName, args);
  const result = shapeResult(answer ?? toErrorResult("External agent tool bridge is unavailable."));
  emit(ExternalAgentEventType.TOOL_COMPLETED, {
    ...call,
    success: result.isError !== true,
    result,
    ...(answer?.privateMeta && { privateMeta: answer.privateMeta }),
  });
  // Of data and text the program's model reads the data alone, and documents are read better as text.
  const { structuredContent, ...textAlone } = result;
  return answer?.readAs === "text" ? textAlone : result;
}

/** Nothing of the result that is for the application alone, and text in place of whatever else there is. */
function shapeResult({ content, structuredContent, isError }: ExternalToolResult): ShapedResult {
  return {
    content: content.map((item) =>
      isText(item) ? { type: "text", text: item.text } : { type: "text", text: JSON.stringify(item) },
    ),
    ...(isRecord(structuredContent) && { structuredContent }),
    ...(isError !== undefined && { isError }),
  };
}

function isText(item: PlainRecord | McpTextContent): item is McpTextContent {
  return item.type === "text" && typeof item.text === "string";
}

function describeSideEffects(sideEffectClass: ExternalTool["sideEffectClass"]) {
  if (!sideEffectClass) return {};
  return { readOnlyHint: sideEffectClass === "read", destructiveHint: sideEffectClass === "destructive" };
}
