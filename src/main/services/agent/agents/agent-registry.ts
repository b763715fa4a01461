import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { toConnectionAgentId } from "../../../database/context/connection-agent-id.ts";
import { toProjectAgentId } from "../../../database/context/project-agent-id.ts";
import { messageOf } from "../../../libs/message-of.ts";
import {
  NoProviderAvailableError,
  OpenAICredentialInvalidError,
  OpenAICredentialMissingError,
} from "../errors/credential-errors.ts";
import type { ErrorNotificationManager } from "../errors/error-notification-manager.ts";
import type { PolicyEngine } from "../policy/policy-engine.ts";
import type { ProviderHost } from "../providers/provider-host.ts";
import type { ProviderManager } from "../providers/provider-manager.ts";
import { type Workflow, WorkflowRegistry } from "../workflows/workflow-registry.ts";
import {
  type AgentConfiguration,
  AgentConfigurationSchema,
  DEFAULT_AGENT_ID,
  type ExecutionTarget,
} from "./agent-configuration.ts";
import { AgentFactory } from "./agent-factory.ts";
import type { ActionPolicies } from "./agent-row.ts";
import type { AgentStorage } from "./agent-storage.ts";
import { DEFAULT_SYSTEM_AGENT } from "./default-system-agent.ts";
import {
  classifyCredentialError,
  describeCredentialError,
  isInvalidCredentialError,
} from "./describe-credential-error.ts";
import { isBoundAgentId } from "./is-bound-agent-id.ts";
import { loadStoredAgents } from "./load-stored-agents.ts";
import { type ConnectionOfAgent, readConnectionAgent } from "./read-connection-agent.ts";
import { type ProjectOfAgent, readProjectAgent } from "./read-project-agent.ts";
import type { ResolvedAgent } from "./resolved-agent.ts";
import { ToolFactory } from "./tool-factory.ts";

export interface AgentRegistryParts {
  readonly providers: ProviderManager;
  readonly policies?: Pick<PolicyEngine, "evaluate">;
  readonly notifications?: Pick<ErrorNotificationManager, "notify">;
  readonly storage?: AgentStorage;
  readonly workflows?: Readonly<Record<string, Workflow>>;
}

export interface AgentSummary {
  readonly id: string;
  readonly name: string;
  readonly description: string | undefined;
  readonly isDefault: boolean;
  readonly projectId: string | undefined;
  readonly icon: string | undefined;
  readonly executionTarget: ExecutionTarget | undefined;
}

const CREDENTIAL_ERRORS = [
  OpenAICredentialMissingError,
  OpenAICredentialInvalidError,
  NoProviderAvailableError,
];

/**
 * The agents that can run. Those of projects and connections are read from their rows when they are first needed;
 * whoever changes a row has its agent forgotten or read anew.
 */
export class AgentRegistry implements ProviderHost {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.registry");
  readonly #providers: ProviderManager;
  readonly #notifications: AgentRegistryParts["notifications"];
  readonly #storage: AgentStorage | undefined;
  readonly #factory: AgentFactory;
  readonly #agents = new Map<string, ResolvedAgent>();
  readonly #pendingConnectionResolves = new Map<string, Promise<ResolvedAgent>>();
  readonly #connectionPolicyCache = new Map<string, ActionPolicies | null>();
  // What was read before something was forgotten may be out of date, and isn't kept.
  #timesForgotten = 0;

  constructor({ providers, policies, notifications, storage, workflows }: AgentRegistryParts) {
    this.#providers = providers;
    this.#notifications = notifications;
    this.#storage = storage;
    const workflowRegistry = new WorkflowRegistry();
    if (workflows) {
      workflowRegistry.registerAll(workflows);
      this.#logger.info("Registered workflows", { count: workflowRegistry.size });
    }
    this.#factory = new AgentFactory(new ToolFactory(policies), providers, workflowRegistry);
    this.#logger.debug("AgentRegistry constructed");
  }

  /** Whether no model provider is there to work with. Providers come and go, so it is never remembered. */
  get isDegraded(): boolean {
    // A key that is still locked away counts: its provider is there as soon as the user opens the secure storage.
    return this.#providers.getProviderAvailability().size === 0;
  }

  getProviderManager(): ProviderManager {
    return this.#providers;
  }

  // Lifecycle

  async initialize(): Promise<void> {
    this.#logger.info("Initializing AgentRegistry");
    try {
      for (const agent of await this.#loadAgents()) this.#file(agent);
    } catch (error) {
      this.#logger.error("AgentRegistry initialization failed", { error: messageOf(error) });
      throw error;
    }
    const agents = [...this.#agents.keys()];
    this.#logger.info("AgentRegistry initialized successfully", { agentCount: agents.length, agents });
    await this.notifyProviderInitializationErrors();
    if (this.isDegraded) this.#logger.warn("No model provider is available");
  }

  /** Whether there is a provider then. Without `force`, only a degraded registry looks for one. Never fails. */
  async reinitialize(force = false): Promise<boolean> {
    const wasDegraded = this.isDegraded;
    if (!wasDegraded && !force) {
      this.#logger.debug("Reinitialize called but not in degraded mode");
      return true;
    }
    this.#logger.info("Reinitializing providers", { needsAgentCreation: wasDegraded });
    try {
      await this.#providers.reinitialize();
      if (this.isDegraded) await this.#providers.ensureDefaultProviderReady();
      if (wasDegraded) await this.#createAgentsAnew();
      const details = { agentCount: this.#agents.size, agentsCreated: wasDegraded };
      this.#logger.info("AgentRegistry reinitialized successfully", details);
      await this.notifyProviderInitializationErrors();
      return true;
    } catch (error) {
      await this.#reportFailedStart(error, wasDegraded);
      this.#logger.error("Reinitialize failed", { error: messageOf(error) });
      return false;
    }
  }

  async #createAgentsAnew(): Promise<void> {
    this.#logger.info("Creating agents after exiting degraded mode");
    const agents = await this.#loadAgents();
    // In one go, or a chat that begins meanwhile would find no agent.
    this.#agents.clear();
    for (const agent of agents) this.#file(agent);
  }

  async #reportFailedStart(error: unknown, wasDegraded: boolean): Promise<void> {
    if (!CREDENTIAL_ERRORS.some((Kind) => error instanceof Kind)) return;
    // Somebody who has no provider, and knows it, needn't be told each time that something else changes.
    if (!wasDegraded) await this.notifyCredentialError(error);
    await this.notifyProviderInitializationErrors();
  }

  // Agents

  async registerAgent(config: AgentConfiguration): Promise<void> {
    this.#file(await this.#factory.create(AgentConfigurationSchema.parse(config)));
  }

  getAgent(id: string): ResolvedAgent | undefined {
    return this.#agents.get(id);
  }

  getAgentConfig(id: string): AgentConfiguration | undefined {
    return this.getAgent(id)?.config;
  }

  listAgents(): AgentConfiguration[] {
    return [...this.#agents.values()].map(({ config }) => config);
  }

  getAgents(): AgentSummary[] {
    return this.listAgents().map(
      ({ id, name, description, isDefault = false, projectId, icon, executionTarget }) => ({
        id,
        name,
        description,
        isDefault,
        projectId,
        icon,
        executionTarget,
      }),
    );
  }

  /** Here alone; the storage has its own operation. */
  setDefaultAgent(id: string): void {
    for (const [agentId, agent] of this.#agents) {
      const config = { ...agent.config, isDefault: agentId === id };
      this.#agents.set(agentId, { ...agent, config });
    }
  }

  /** As if somebody had chosen it in Settings: all agents without a model of their own have it from now on. */
  async chooseDefaultModel(model: string): Promise<void> {
    if (!(await this.#storage?.updateAgent(DEFAULT_AGENT_ID, { model }))) return;
    await this.refreshAgent(DEFAULT_AGENT_ID);
  }

  /** For whoever has changed or deleted an agent's row. */
  async refreshAgent(id: string): Promise<void> {
    const row = isBoundAgentId(id) ? null : await this.#storage?.getAgent(id);
    if (row && this.#storage) await this.registerAgent(await this.#storage.toConfiguration(row));
    else this.#forget(id);
  }

  async #loadAgents(): Promise<ResolvedAgent[]> {
    const message = this.#storage
      ? "Loading agents from storage"
      : "No storage configured, using in-memory default";
    this.#logger.debug(message);
    const configs = this.#storage ? await loadStoredAgents(this.#storage) : [DEFAULT_SYSTEM_AGENT];
    return Promise.all(configs.map((config) => this.#factory.create(config)));
  }

  async #resolve(read: () => Promise<AgentConfiguration>): Promise<ResolvedAgent> {
    const timesForgotten = this.#timesForgotten;
    const agent = await this.#factory.create(AgentConfigurationSchema.parse(await read()));
    if (timesForgotten === this.#timesForgotten) this.#file(agent);
    return agent;
  }

  #file(agent: ResolvedAgent): void {
    const { id } = agent.config;
    this.#agents.set(id, agent);
    if (id === DEFAULT_AGENT_ID) this.#forgetHeirs();
  }

  // They may work with what the default agent had until now.
  #forgetHeirs(): void {
    this.#timesForgotten += 1;
    for (const id of [...this.#agents.keys()].filter(isBoundAgentId)) this.#agents.delete(id);
  }

  #forget(id: string): void {
    this.#timesForgotten += 1;
    this.#agents.delete(id);
    this.#connectionPolicyCache.delete(id);
  }

  // Agents of projects

  async getOrCreateProjectAgent(project: ProjectOfAgent): Promise<ResolvedAgent> {
    const known = this.getAgent(toProjectAgentId(project.vaultId, project.projectId));
    return known ?? this.#resolve(() => readProjectAgent(this.#storage, project));
  }

  /** The agent's row stays, so that an archived project's conversations can be read. */
  removeProjectAgentById(id: string): void {
    this.invalidateProjectAgent(id);
  }

  invalidateProjectAgent(id: string): void {
    this.#forget(id);
    this.#logger.debug("Project agent cache invalidated", { agentId: id });
  }

  // Agents of connections

  async getOrCreateConnectionAgent(connection: ConnectionOfAgent): Promise<ResolvedAgent> {
    const id = toConnectionAgentId(connection.vaultId);
    const known = this.getAgent(id) ?? this.#pendingConnectionResolves.get(id);
    if (known) return known;
    // Two at once would both create the row.
    const resolving = this.#resolve(() => readConnectionAgent(this.#storage, connection)).finally(() =>
      this.#pendingConnectionResolves.delete(id),
    );
    this.#pendingConnectionResolves.set(id, resolving);
    return resolving;
  }

  /** The agent's row stays, so that whoever connects again goes on with the same conversations. */
  removeConnectionAgentById(id: string): void {
    this.invalidateConnectionAgent(id);
  }

  invalidateConnectionAgent(id: string): void {
    this.#forget(id);
    this.#logger.debug("Connection agent cache invalidated", { agentId: id });
  }

  /** What the user has set for each action; null where nothing was set. */
  async getConnectionActionPolicies(id: string): Promise<ActionPolicies | null> {
    const known = this.#connectionPolicyCache.get(id);
    if (known !== undefined) return known;
    const timesForgotten = this.#timesForgotten;
    const policies = (await this.#storage?.getAgent(id))?.action_policies ?? null;
    if (timesForgotten === this.#timesForgotten) this.#connectionPolicyCache.set(id, policies);
    return policies;
  }

  // Keys that are missing or refused

  async notifyCredentialError(error: unknown): Promise<void> {
    if (!this.#notifications) {
      const message = "Cannot notify user - no ErrorNotificationManager configured";
      this.#logger.error(message, { errorMessage: messageOf(error) });
      return;
    }
    const notification = describeCredentialError(error);
    this.#logger.info("Sending credential error notification to user", {
      errorType: classifyCredentialError(error),
      title: notification.title,
    });
    await this.#notifications.notify(notification);
  }

  async notifyProviderInitializationErrors(): Promise<void> {
    if (!this.#notifications) return;
    const errors = [...this.#providers.getInitializationErrors().values()];
    for (const error of errors.filter(isInvalidCredentialError)) await this.notifyCredentialError(error);
  }
}
