import type { ProviderModel } from "../../local-models/language-model.ts";
import type { Workflow } from "../workflows/workflow-registry.ts";
import type { AgentConfiguration } from "./agent-configuration.ts";

export interface ToolCallOptions {
  readonly executionId?: string;
  /** Answers "executionId", "agentId", "trustLevel", "allowedVaults" and "actorType". */
  readonly requestContext?: { get(key: string): unknown };
}

export interface AgentTool {
  readonly id: string;
  readonly description: string;
  readonly inputSchema: unknown;
  execute(input: unknown, options?: ToolCallOptions): Promise<unknown>;
}

/** An agent that is ready to run. */
export interface ResolvedAgent {
  readonly config: AgentConfiguration;
  readonly tools: Readonly<Record<string, AgentTool>>;
  /** Those that the agent finds by searching. */
  readonly searchableTools: Readonly<Record<string, AgentTool>>;
  readonly workflows: Readonly<Record<string, Workflow>>;
  /** Chosen anew at each call, from the providers that there are then. */
  resolveModel(): ProviderModel;
}
