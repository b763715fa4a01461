/*
 * Puts together the prompt and the options for one turn. The tool bridge's list is the source for
 * the rest: from it come the tool server, the names that are allowed, the check on each request
 * for permission and the closing words of the system prompt, so these can't disagree.
 */
import type { CanUseTool, Options } from "@anthropic-ai/claude-agent-sdk";
import { CONVERSATION_INSTRUCTIONS } from "../../prompt/conversation-instructions.ts";
import type { ExternalTurnStartContext } from "../../runtime/external-runtime-adapter.ts";
import type { ClaudeQueryRequest } from "../client/claude-agent-client.ts";
import { buildClaudeManagedOptions } from "../home/claude-managed-query.ts";
import { chooseClaudeExecutable } from "../home/locate-claude-executable.ts";
import { buildClaudePrompt } from "./claude-prompt.ts";
import {
  CLAUDE_TOOL_SERVER,
  createClaudeToolServer,
  type EmitClaudeEvent,
  toClaudeToolName,
} from "./claude-tool-server.ts";
import { describeRefusal } from "./map-claude-message.ts";

export interface ClaudeQueryParts {
  readonly workspace: string;
  readonly env: Readonly<Record<string, string>>;
  readonly abortController: AbortController;
  readonly emit: EmitClaudeEvent;
}

/**
 * Bounds the rounds of model and tools within a single turn of the conversation, not the length of
 * the conversation.
 */
const MAX_TURNS = 8;

/** All that the program is told for one turn. */
export async function buildClaudeQuery(
  { request, instance, toolBridge }: ExternalTurnStartContext,
  { workspace, env, abortController, emit }: ClaudeQueryParts,
): Promise<ClaudeQueryRequest> {
  const tools = (await toolBridge?.listTools()) ?? [];
  // In the program's own form: "mail_search" becomes "mcp__kestrune__mail_search". The permission
  // check compares whole names, so the short form would be refused.
  const allowedTools = tools.map(({ name }) => toClaudeToolName(name));
  // Without a bridge, or with one that lists nothing, no server is offered, and the system prompt
  // says that there are no tools.
  const mcpServers: Options["mcpServers"] =
    tools.length > 0 ? { [CLAUDE_TOOL_SERVER]: await createClaudeToolServer(tools, toolBridge, emit) } : {};
  // The managed options are spread first, so what is set for this turn wins wherever both name the
  // same option.
  return {
    prompt: await buildClaudePrompt(request),
    options: {
      ...buildClaudeManagedOptions(),
      abortController,
      cwd: workspace,
      env,
      model: request.model ?? instance.model,
      maxTurns: MAX_TURNS,
      includePartialMessages: true,
      mcpServers,
      allowedTools,
      canUseTool: allowOnly(allowedTools, emit),
      systemPrompt: describeConversation(allowedTools),
      pathToClaudeCodeExecutable: chooseClaudeExecutable(instance),
    },
  };
}

/** The user is never asked: what the program could do by itself isn't for the vault's conversations. */
function allowOnly(allowedTools: readonly string[], emit: EmitClaudeEvent): CanUseTool {
  return async (approvalKind, input) => {
    if (allowedTools.includes(approvalKind)) return { behavior: "allow", updatedInput: input };
    // Both events of the refusal are emitted before the program gets its answer.
    for (const { type, fields } of describeRefusal({ approvalKind })) emit(type, fields);
    return { behavior: "deny", message: "Only scoped Kestrune tools are available in this runtime." };
  };
}

function describeConversation(allowedTools: readonly string[]): string {
  const tools =
    allowedTools.length > 0
      ? `The vault's tools are: ${allowedTools.join(", ")}. Look things up with them instead of guessing.`
      : "You have none of the vault's tools in this conversation: answer from what it says.";
  return `${CONVERSATION_INSTRUCTIONS}\n\n${tools}`;
}
