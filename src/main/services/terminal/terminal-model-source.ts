import type { CatalogModel } from "../../../../shared/models/catalog-model.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type { AgentService } from "../agent/agent-service.ts";
import { PROVIDER_LABELS } from "../agent/errors/model-call-error.ts";
import type { TerminalModelOption, TerminalModels } from "./bot/terminal-services.ts";

type ConnectionAgents = Required<
  Pick<AgentService, "getOrCreateConnectionAgent" | "getConnectionAgentConfig" | "setConnectionAgentConfig">
>;

export interface TerminalModelParts {
  readonly logger: NamedLogger;
  readonly getAgents: () => ConnectionAgents;
  readonly getActiveUserId: () => string | null;
  readonly getCuratedModels: (userId: string) => Promise<readonly CatalogModel[]>;
}

const DEFAULT_SCOPE = "default";

/** The models from which the owner can choose in a chat. */
export class TerminalModelSource implements TerminalModels {
  readonly #parts: TerminalModelParts;

  constructor(parts: TerminalModelParts) {
    this.#parts = parts;
  }

  async getAvailableModels(): Promise<readonly TerminalModelOption[]> {
    const { getActiveUserId, getCuratedModels, logger } = this.#parts;
    const userId = getActiveUserId();
    if (!userId) logger.warn("No active user for model catalog; using default curation scope");
    const models = await getCuratedModels(userId ?? DEFAULT_SCOPE);
    // The others are programs with conversations of their own.
    return models.filter(({ runtime }) => runtime.startsWith("internal-")).map(toOption);
  }

  async getConnectionDefaultModel(): Promise<string | null> {
    const agents = this.#parts.getAgents();
    const agent = await agents.getOrCreateConnectionAgent();
    return agent ? (await agents.getConnectionAgentConfig(agent.vaultId)).explicit.model : null;
  }

  async setConnectionDefaultModel(model: string): Promise<void> {
    const agents = this.#parts.getAgents();
    const agent = await agents.getOrCreateConnectionAgent();
    if (!agent) throw new Error("No vault is open");
    await agents.setConnectionAgentConfig(agent.agentId, { model });
  }
}

function toOption({ displayName, executionTargetId, runtime }: CatalogModel): TerminalModelOption {
  const [provider = ""] = executionTargetId.split(":", 1);
  const service = runtime === "internal-cloud" && (PROVIDER_LABELS[provider] ?? provider);
  return { id: executionTargetId.replace(":", "/"), displayName, provider, ...(service && { service }) };
}
