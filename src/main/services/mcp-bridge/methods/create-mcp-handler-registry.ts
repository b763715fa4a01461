import { z } from "zod";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { escapeVaultTexts } from "../../vault-query/tool-results/escape-vault-texts.ts";
import type { McpToolAdapter } from "../tools/mcp-tool-adapter.ts";
import { type McpToolResult, toErrorResult } from "../tools/mcp-tool-result.ts";
import type { ProgramQuestions } from "../tools/program-questions.ts";
import { type McpHandler, type McpHandlerContext, McpHandlerRegistry } from "./mcp-handler-registry.ts";
import type { McpSessionIdentityStore } from "./mcp-session-identity-store.ts";
import { MCP_PROMPTS, renderPrompt } from "./prompts.ts";
import { MCP_RESOURCE_TEMPLATES } from "./resource-templates.ts";
import type { SessionRateLimiter } from "./session-rate-limiter.ts";

export interface McpMethodParts {
  readonly appVersion: string;
  readonly toolAdapter?: Pick<McpToolAdapter, "getMcpTools" | "dispatch"> | undefined;
  readonly rateLimiter?: Pick<SessionRateLimiter, "check"> | undefined;
  readonly identityStore?: Pick<McpSessionIdentityStore, "bind" | "resolve"> | undefined;
  readonly questions?: Pick<ProgramQuestions, "limitFor"> | undefined;
  readonly listResources?: McpHandler;
  readonly readResource?: McpHandler;
}

const SERVER_IDENTITY = {
  protocolVersion: "2024-11-05",
  serverInfo: { name: "kestrune", version: "0.0.663" },
  capabilities: { tools: {}, resources: { subscribe: false, listChanged: false }, prompts: {} },
};

const InitializeSchema = z.object({
  protocolVersion: z.string().optional(),
  clientInfo: z.object({ name: z.string(), version: z.string() }),
});

const ToolCallSchema = z.object({ name: z.string(), arguments: z.record(z.string(), z.unknown()).nullish() });

const logger = OTelLoggerFactory.getLogger("kestrune.mcp-bridge.lifecycle");

/** Answers the Model Context Protocol. */
export function createMcpHandlerRegistry(parts: McpMethodParts): McpHandlerRegistry {
  const { appVersion, toolAdapter, listResources, readResource } = parts;
  const registry = new McpHandlerRegistry();
  const methods: readonly [method: string, description: string, handler: McpHandler][] = [
    [
      "initialize",
      "Initialize MCP session and negotiate capabilities",
      async (params, context) => initialize(params, context, parts),
    ],
    ["ping", "Check server responsiveness", async () => ({})],
    ["tools/list", "List available tools", async () => ({ tools: (await toolAdapter?.getMcpTools()) ?? [] })],
    ["tools/call", "Execute a tool", (params, context) => callTool(params, context, parts)],
    [
      "resources/templates/list",
      "List resource URI templates",
      async () => ({ resourceTemplates: MCP_RESOURCE_TEMPLATES }),
    ],
    ["resources/list", "List available resources", listResources ?? (async () => ({ resources: [] }))],
    ["resources/read", "Read a resource by URI", readResource ?? refuseToRead],
    ["prompts/list", "List available prompts", async () => ({ prompts: MCP_PROMPTS })],
    ["prompts/get", "Render a prompt with its arguments", renderPrompt],
  ];
  for (const [method, description, handler] of methods) registry.register(method, handler, { description });
  logger.debug("MCP methods registered", { appVersion, count: registry.size });
  return registry;
}

/** A client can't get a fresh allowance of calls by introducing itself again. */
function initialize(
  params: unknown,
  { connectionId }: McpHandlerContext,
  { identityStore }: McpMethodParts,
): object {
  const { clientInfo, protocolVersion } = InitializeSchema.parse(params);
  if (connectionId) identityStore?.bind(connectionId, clientInfo);
  const { name: clientName, version: clientVersion } = clientInfo;
  logger.info("MCP initialize", { clientName, clientVersion, protocolVersion });
  return SERVER_IDENTITY;
}

async function callTool(
  params: unknown,
  { connectionId = "unknown", clientName, disconnected }: McpHandlerContext,
  { toolAdapter, rateLimiter, identityStore, questions }: McpMethodParts,
): Promise<McpToolResult> {
  const { name, arguments: input } = ToolCallSchema.parse(params);
  if (!toolAdapter) return toErrorResult(`Tool ${name} cannot be executed: MCP tool adapter not wired`);
  const decision = rateLimiter?.check(identityStore?.resolve(connectionId) ?? connectionId);
  if (decision?.allowed === false) return refuseForNow(name, decision.retryAfterSeconds);
  const { _meta, ...result } = await toolAdapter.dispatch(name, input ?? {}, undefined, {
    callerName: clientName,
    ...(questions && { questionLimit: questions.limitFor(disconnected) }),
  });
  // It is none of the model's business, but some clients show it everything.
  return { ...result, ...(_meta && { _meta: escapeVaultTexts(_meta) }) };
}

function refuseForNow(name: string, retryAfterSeconds: number): McpToolResult {
  const message = `rate-limit-exceeded: tool '${name}' exceeded per-session call rate; retry after ${retryAfterSeconds} second(s)`;
  return { ...toErrorResult(message), _meta: { errorCode: "rate-limit-exceeded", retryAfterSeconds } };
}

async function refuseToRead(): Promise<never> {
  throw new Error("No resources can be read here");
}
