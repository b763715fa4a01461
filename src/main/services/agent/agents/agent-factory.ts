/*
 * Turns an agent's configuration into one that can run: its tools and workflows are resolved at
 * once, its model only when `resolveModel` is called. A tool that can't be made costs the agent
 * just that tool, whereas a model that can't be had makes `resolveModel` throw. The factory keeps
 * no agents; each call of `create` builds a new one.
 */
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ProviderModel } from "../../local-models/language-model.ts";
import { NoProviderAvailableError } from "../errors/credential-errors.ts";
import type { ProviderManager } from "../providers/provider-manager.ts";
import { WorkflowRegistry } from "../workflows/workflow-registry.ts";
import type { AgentConfiguration } from "./agent-configuration.ts";
import { isModelBuiltIn } from "./is-model-built-in.ts";
import { normalizeAgentModelId } from "./normalize-agent-model-id.ts";
import type { AgentTool, ResolvedAgent } from "./resolved-agent.ts";
import type { ToolFactory } from "./tool-factory.ts";

export type AgentModels = Pick<
  ProviderManager,
  "isModelAvailable" | "getFirstAvailableModel" | "getProvider" | "getModelInfo"
>;

/** Makes an agent ready to run. What it can't have is left out and logged. */
export class AgentFactory {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.agent-factory");
  readonly #tools: Pick<ToolFactory, "create">;
  readonly #models: AgentModels;
  readonly #workflows: WorkflowRegistry;

  constructor(tools: Pick<ToolFactory, "create">, models: AgentModels, workflows = new WorkflowRegistry()) {
    this.#tools = tools;
    this.#models = models;
    this.#workflows = workflows;
  }

  async create(config: AgentConfiguration): Promise<ResolvedAgent> {
    return {
      config,
      tools: await this.#makeTools(config, config.toolIds, "Failed to load tool"),
      searchableTools: await this.#makeSearchableTools(config),
      workflows: this.#workflows.resolve(config.workflowIds),
      // Put off until a run needs it, so an agent can be created while no provider is configured,
      // and each call goes by the models available at that moment.
      resolveModel: () => this.#resolveModel(config),
    };
  }

  async #makeSearchableTools(config: AgentConfiguration): Promise<Record<string, AgentTool>> {
    const { id: agentId, searchableToolIds } = config;
    const tools = await this.#makeTools(config, searchableToolIds, "Failed to load searchable tool");
    const searchableToolCount = Object.keys(tools).length;
    // With three ids configured and one that loads, this logs a count of 1. An error is logged
    // only if ids were configured and none loaded; an agent without searchable tools logs nothing
    // here.
    if (searchableToolCount > 0) {
      this.#logger.info("Searchable tools resolved", { agentId, searchableToolCount });
    } else if (searchableToolIds.length > 0) {
      const details = { agentId, configuredToolIds: searchableToolIds };
      this.#logger.error("All searchable tools failed to resolve", details);
    }
    return tools;
  }

  async #makeTools(
    { id: agentId }: AgentConfiguration,
    toolIds: readonly string[],
    complaint: string,
  ): Promise<Record<string, AgentTool>> {
    const tools: [string, AgentTool][] = [];
    for (const toolId of toolIds) {
      // The try stands inside the loop so that one failing tool doesn't take the following ones
      // with it.
      try {
        const tool = await this.#tools.create(toolId);
        // Filed under the id the tool itself carries, not the one asked for. If two tools carry
        // the same id, the later one stays.
        tools.push([tool.id, tool]);
      } catch (error) {
        this.#logger.warn(complaint, { toolId, agentId, error: messageOf(error) });
      }
    }
    return Object.fromEntries(tools);
  }

  /** Who has chosen a model has also chosen where texts go: no other one takes its place. */
  #resolveModel(config: AgentConfiguration): ProviderModel {
    const { name: agentName, model: configuredModel } = config;
    const requestedModelId = normalizeAgentModelId(configuredModel, this.#models);
    // Both conditions are needed: if `isModelBuiltIn` doesn't hold, the configured model goes to
    // `getProvider` even when it is unavailable, and the failure surfaces there instead of being
    // covered by another model.
    const mayGiveWay = isModelBuiltIn(config) && !this.#models.isModelAvailable(requestedModelId);
    const actualModelId = mayGiveWay ? this.#fallBack(agentName, requestedModelId) : requestedModelId;
    try {
      const model = this.#models.getProvider(actualModelId);
      // Used for the log only, so missing model info doesn't stop the agent.
      const provider = this.#models.getModelInfo(actualModelId)?.provider ?? "unknown";
      const details = { agentName, configuredModel, requestedModelId, actualModelId, provider };
      this.#logger.debug("Model resolved for agent", details);
      return model;
    } catch (error) {
      this.#logger.error("Failed to get provider", { actualModelId, error: messageOf(error) });
      // Logged here, where the final model id is known, and thrown on, because the caller has no
      // model to run with.
      throw error;
    }
  }

  #fallBack(agentName: string, requestedModelId: string): string {
    const fallbackModel = this.#models.getFirstAvailableModel();
    // This is thrown before the try in `#resolveModel` begins, so it reaches the caller without
    // the "Failed to get provider" entry.
    if (fallbackModel === undefined) {
      throw new NoProviderAvailableError(`Cannot create agent "${agentName}": No providers configured`);
    }
    this.#logger.error("Model not available, falling back", { requestedModelId, fallbackModel });
    return fallbackModel;
  }
}
