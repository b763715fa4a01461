/*
 * Lists and runs a vault's actions for an external program, within the limits of the agent it
 * answers for. Both listing and calling ask `agentToolPredicate` first, which works on action ids,
 * so MCP tool names are converted before any check. Calls then go through one shared
 * `McpToolAdapter`, and their results are split into what the program may see and what only the
 * application gets. `handleRequest` puts the same two methods behind protocol messages and drops
 * the application's share.
 */
import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import { isOfferedToAgent } from "../../action-registry/is-offered-to-agent.ts";
import { toActionId } from "../../agent/tools/provider-tool-name.ts";
import { MethodNotFoundError } from "../../mcp-bridge/methods/method-not-found-error.ts";
import {
  type McpCallOptions,
  McpToolAdapter,
  type McpToolAdapterParts,
} from "../../mcp-bridge/tools/mcp-tool-adapter.ts";
import { type McpToolResult, toErrorResult } from "../../mcp-bridge/tools/mcp-tool-result.ts";
import { scopeToOpenSources } from "../../reading-scope/scope-to-open-sources.ts";
import type { HasTool } from "../../vault-query/reading/tell-part.ts";
import type { ExternalTool, ExternalToolResult } from "../runtime/external-runtime-adapter.ts";
import { keepCitations } from "../turns/keep-citations.ts";
import { type AgentToolOptions, agentToolPredicate } from "./agent-tool-predicate.ts";

/**
 * One object feeds both the adapter and the predicate, so they work on the same registry.
 */
export type ExternalAgentFacadeParts = McpToolAdapterParts & AgentToolOptions;

export interface RunRequest {
  readonly method: string;
  readonly params?: unknown;
  readonly executionContext: ExecutionContext;
}

const INITIALIZED = {
  protocolVersion: "2024-11-05",
  serverInfo: { name: "kestrune-external-agent", version: "0.1.0" },
  capabilities: { tools: {} },
} as const;

const logger = OTelLoggerFactory.getLogger("kestrune.mcp-bridge.external-agent-facade");

/** Offers a vault to programs that answer in the place of one of its agents: they may call what the agent may. */
export class ExternalAgentFacade {
  readonly #parts: ExternalAgentFacadeParts;
  readonly #adapter: McpToolAdapter;

  constructor(parts: ExternalAgentFacadeParts) {
    this.#parts = parts;
    this.#adapter = new McpToolAdapter(parts);
  }

  async listTools({
    actorId: agentId,
    capabilities,
  }: Pick<ExecutionContext, "actorId" | "capabilities">): Promise<ExternalTool[]> {
    const { registry } = this.#parts;
    // Once all actions are there.
    const offered = await this.#adapter.getMcpTools();
    // Needs action ids, while the adapter offers tool names: `note_read` has to become `note.read`
    // before either predicate can judge it.
    const isAllowed = await agentToolPredicate(registry, agentId, this.#parts);
    // A context counts as limited as soon as it has a datastore scope, whatever that scope
    // contains.
    const isLimited = capabilities.data.datastoreScope !== undefined;
    const isOffered = isOfferedToAgent(registry, { agentId, isLimited });
    const tools = offered.filter(({ name }) => {
      const actionId = toActionId(name);
      return isAllowed(actionId) && isOffered(actionId);
    });
    // Warns only if filtering removed everything. A missing agent ends here too, since its
    // predicate refuses each action, while a surface that was empty from the start stays silent.
    if (offered.length > 0 && tools.length === 0) {
      const attributes = { agentId, mcpSurfaceCount: offered.length };
      logger.warn(
        "External agent tool catalog projected to zero tools from a non-empty MCP surface",
        attributes,
      );
    }
    return tools.map((tool) => {
      const sideEffectClass = registry.get(toActionId(tool.name))?.sideEffectClass;
      return { ...tool, ...(sideEffectClass && { sideEffectClass }) };
    });
  }

  /** Which tools the program has that answers in the place of an agent. */
  findTools(agentId: string): Promise<HasTool> {
    // Nothing is cached: the agent is looked up again each time, so a change to its tool ids holds
    // from the next call on.
    return agentToolPredicate(this.#parts.registry, agentId, this.#parts);
  }

  async callTool(
    name: string,
    args: Readonly<PlainRecord>,
    context: ExecutionContext,
    options: McpCallOptions = {},
  ): Promise<ExternalToolResult> {
    const actionId = toActionId(name);
    // Checked again here because a program can name a tool that its list never contained. A
    // refusal is returned as an error result, not thrown, and nothing is dispatched.
    const isAllowed = await this.findTools(context.actorId);
    if (!isAllowed(actionId)) {
      return toErrorResult(`Tool '${name}' is not available to this external agent runtime.`);
    }
    const action = this.#parts.registry.get(actionId);
    const scoped = scopeToOpenSources(action?.dataScope, context);
    // `hasTool` comes after the spread, so a caller's options can't replace the predicate made for
    // this agent.
    const result = await this.#adapter.dispatch(name, args, scoped, { ...options, hasTool: isAllowed });
    const privateMeta = extractToolPrivateMeta(result);
    // The raw `_meta` must not travel on with the visible part; what `keepCitations` leaves of it
    // goes separately as `privateMeta`.
    const { _meta, ...visible } = result;
    const readAs = action?.forModels?.readAs;
    return { ...visible, ...(privateMeta && { privateMeta }), ...(readAs && { readAs }) };
  }

  /** Answers a program in the words of the Model Context Protocol. */
  async handleRequest({ method, params, executionContext }: RunRequest): Promise<object> {
    switch (method) {
      case "initialize":
        return INITIALIZED;
      case "initialized":
        return {};
      case "tools/list":
        return { tools: await this.listTools(executionContext) };
      case "tools/call": {
        // Malformed params don't throw: a missing name becomes an empty one and missing arguments
        // an empty record, and `callTool` decides what comes of them.
        const { name, arguments: args } = isRecord(params) ? params : {};
        const call = [typeof name === "string" ? name : "", isRecord(args) ? args : {}] as const;
        // This answer goes to the program itself, so the fields meant for the application are
        // taken off.
        const { privateMeta, readAs, ...result } = await this.callTool(...call, executionContext);
        return result;
      }
      default:
        throw new MethodNotFoundError(method);
    }
  }
}

/** The sources that a tool has shown, which only the application is told. */
function extractToolPrivateMeta({ _meta }: McpToolResult): Readonly<PlainRecord> | undefined {
  return keepCitations(_meta);
}
