import type { CreateThreadRequest } from "../../../../shared/agent/agent-requests.ts";
import { AgentStatusEventType } from "../../../../shared/agent/agent-status-event-type.ts";
import type { AgentThreadSummary, HistoryMessage } from "../../../../shared/agent/agent-threads.ts";
import type { StreamChatRequest, StreamChatResult } from "../../../../shared/agent/stream-chat.ts";
import { VaultEventType } from "../../../../shared/channels/vault.ts";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import type { ExecutionContextService } from "../../database/context/execution-context-service.ts";
import { createSystemDatabaseAPI } from "../../database/create-system-database-api.ts";
import type { DatabaseInfrastructure } from "../../database/database-infrastructure.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { openOnce } from "../../libs/open-once.ts";
import { VaultQueryThreads } from "../vault-query/vault-query-threads.ts";
import { listSubsystemActions } from "./actions/list-subsystem-actions.ts";
import { agentChannelConfig } from "./agent-channel-config.ts";
import type { AgentService, ConnectionAgent } from "./agent-service.ts";
import type { AgentRegistry } from "./agents/agent-registry.ts";
import { AgentStorage } from "./agents/agent-storage.ts";
import { answerAgentRequests } from "./agents/answer-agent-requests.ts";
import { subscribeToProjectEvents } from "./agents/follow-projects.ts";
import { answerApprovalRequests } from "./approvals/answer-approval-requests.ts";
import { ApprovalService } from "./approvals/approval-service.ts";
import type { HITLManager } from "./approvals/hitl-manager.ts";
import { readStandingApprovals } from "./approvals/standing-approvals.ts";
import { answerChatRequests } from "./assistant/answer-chat-requests.ts";
import { AssistantHost } from "./assistant/assistant-host.ts";
import { forgetDeletedVault, forgetFormerVaults } from "./assistant/forget-deleted-vault.ts";
import { type RunScope, RunScopes } from "./attachments/actions/run-scopes.ts";
import type { OpenAttachmentServices } from "./attachments/open-attachment-services.ts";
import { getActiveVaultId } from "./chat-entry/ensure-vault-context.ts";
import { answerThreadRequests } from "./engine/threads/answer-thread-requests.ts";
import type {
  ConnectionAgentConfig,
  ConnectionAgentConfigPatch,
} from "./engine/threads/connection-agent-settings.ts";
import { registerAgentEvents } from "./events/register-agent-events.ts";
import { FormerConversations } from "./forgetting/former-conversations.ts";
import type { OwedReply } from "./jobs/owed-reply.ts";
import type { SQLiteJobStore } from "./jobs/sqlite-job-store.ts";
import { answerMemoryRequests } from "./memory/answer-memory-requests.ts";
import type { WiderScope } from "./memory/scope/follow-project.ts";
import { listThreadsWithScope, type ThreadWithScope } from "./memory/scope/list-threads-with-scope.ts";
import { widenProjectThreads } from "./memory/scope/widen-project-threads.ts";
import { ToolRateLimitPolicy } from "./policy/tool-rate-limit-policy.ts";
import { answerProviderRequests } from "./providers/answer-provider-requests.ts";
import type { ProviderManager } from "./providers/provider-manager.ts";
import { ProviderUpkeep } from "./providers/provider-upkeep.ts";
import { answerChangeRequests } from "./receipts/changes/answer-change-requests.ts";
import { EventRetention } from "./retention/event-retention.ts";
import { AgentWorkspaces } from "./workspace/agent-workspaces.ts";
import { answerFileRequests } from "./workspace/answer-file-requests.ts";

export interface AgentParts {
  readonly dbInfra: DatabaseInfrastructure;
  readonly contextService: ExecutionContextService;
}

/**
 * The assistant for the rest of the application: what it does, and what it keeps, opens when somebody first needs it.
 *
 * A message is narrowed to what its conversation may read (`chat-entry/`) and becomes a job in `jobs.db`, so that it
 * outlives the process. One job at a time has the model, and others go on while a person is asked
 * (`engine/jobs/floor.ts`). The `ChatRunner` prepares what the model reads, the `StepEngine` calls the model and its tools
 * until there is an answer, and the `TurnKeeper` keeps the turn. Every change is noted in its job before it is made, so
 * that no second attempt makes it again.
 *
 * A conversation keeps the model that answers first (`engine/chat/prepare-model-of-conversation.ts`). On every road, that one
 * goes on until a person chooses another.
 */
export class AgentSubSystem extends SubSystemBaseClass<typeof agentChannelConfig> implements AgentService {
  /** Runs the conversations. */
  readonly engine: AssistantHost;
  readonly #parts: AgentParts;
  readonly #threads: VaultQueryThreads;
  readonly #rateLimit = new ToolRateLimitPolicy();
  readonly #runScopes = new RunScopes();
  readonly #workspaces: AgentWorkspaces;
  readonly #retention: EventRetention;
  readonly #approvals: ApprovalService;
  readonly #former: FormerConversations;
  readonly #providers = new ProviderUpkeep({
    // Model libraries wait for the first who needs a model.
    createHost: async () => {
      const { createAgentRegistry } = await import("./agents/create-agent-registry.ts");
      return createAgentRegistry(this.eventBus, this.#rateLimit, (provider) =>
        this.publish(AgentStatusEventType.TEXTS_SENT, { provider }),
      );
    },
    announceStatus: (status) => this.publish(AgentStatusEventType.STATUS_CHANGED, status),
  });
  readonly #openAttachments = openOnce(async () => {
    const { openAttachmentServices } = await import("./attachments/open-attachment-services.ts");
    return openAttachmentServices(this.#parts.dbInfra, this.eventBus, () => this.#workspaces.open());
  });

  #isEnding = false;

  constructor(eventBus: CentralEventBus, parts: AgentParts) {
    super(eventBus, { subsystemName: "agent-subsystem", channelConfig: agentChannelConfig });
    this.#parts = parts;
    this.#threads = new VaultQueryThreads(parts.dbInfra);
    this.#workspaces = new AgentWorkspaces({ dbInfra: parts.dbInfra, eventBus });
    this.#retention = new EventRetention(parts.dbInfra, this.logger);
    this.#approvals = new ApprovalService({
      ...parts,
      eventBus,
      refreshAgent: (id) => this.#refreshAgent(id),
    });
    this.#former = new FormerConversations({
      connectionManager: parts.dbInfra.connectionManager,
      openMemory: () => this.engine.openMemory(),
      openJobStore: () => this.getJobStore(),
      isReading: (actionId) =>
        findService(ServiceTokens.ActionRegistry)?.get(actionId)?.sideEffectClass === "read",
      deleteFilesOfThread: (threadId) => this.#workspaces.deleteFilesOfThread(threadId),
    });
    this.engine = new AssistantHost({
      ...parts,
      eventBus,
      threads: this.#threads,
      approvals: this.#approvals,
      rateLimit: this.#rateLimit,
      runScopes: this.#runScopes,
      getRegistry: () => this.getAgentRegistry(),
      openAttachments: this.#openAttachments,
      workspaces: this.#workspaces,
      traces: this.#former,
    });
  }

  override async initialize(): Promise<void> {
    await super.initialize();
    // What is published earlier is not recorded.
    registerAgentEvents(this.logger);
    this.offerActions(
      listSubsystemActions({
        ...this.#parts,
        eventBus: this.eventBus,
        threads: this.#threads,
        host: this.engine,
        attachments: { runScopes: this.#runScopes, openServices: this.#openAttachments },
        workspaceActions: this.#workspaces.actions,
        traces: this.#former,
        getRegistry: () => this.getAgentRegistry(),
      }),
    );
    this.#guardActions();
    this.#answerRequests();
    subscribeToProjectEvents(
      (eventType, handler) => this.subscribe(eventType, handler),
      () => this.#providers.findHost(),
      (agentId) => this.#workspaces.hideFilesOfFormerProject(agentId),
    );
    this.subscribe(VaultEventType.VAULT_DELETED, async (deletion) => {
      await forgetDeletedVault(deletion, this.#forgetting);
      await this.#former.eraseLeftovers();
    });
    this.#retention.startRetentionCleanupSchedule();
  }

  // Conversations

  async streamChat(request: StreamChatRequest): Promise<StreamChatResult> {
    return (await this.engine.open()).streamChat(request);
  }

  /** Goes on with what the application's last end interrupted, until the next one. Never fails. */
  async resume(): Promise<void> {
    const steps = [
      () => forgetFormerVaults(this.#forgetting),
      () => this.engine.resume(),
      () => this.#workspaces.foldLeftovers(),
      () => this.#former.eraseLeftovers(),
    ];
    for (const step of steps) if (!this.#isEnding) await step();
  }

  /** False where there is nothing to cancel any more. */
  async cancelExecution(executionId: string): Promise<boolean> {
    return (await this.engine.open()).cancelExecution(executionId);
  }

  /** What an answer cites, by the handles in its text. */
  async getSources(threadId: string, executionId: string): Promise<HistoryMessage["sources"]> {
    return (await this.engine.open()).engine.getSources(threadId, executionId);
  }

  async listOwedReplies(): Promise<readonly OwedReply[]> {
    return (await this.getJobStore()).listOwedReplies();
  }

  async noteReply(executionId: string): Promise<void> {
    await (await this.getJobStore()).noteReply(executionId);
  }

  async findAnswer(threadId: string, executionId: string): Promise<string | undefined> {
    return (await this.engine.open()).engine.findAnswer(threadId, executionId);
  }

  async createThread(request: CreateThreadRequest): Promise<AgentThreadSummary> {
    return (await this.engine.open()).createThread(request);
  }

  async archiveThread(threadId: string): Promise<void> {
    await (await this.engine.open()).archiveThread(threadId);
  }

  async findThreadModel(threadId: string): Promise<string | undefined> {
    return (await this.engine.open()).findThreadModel(threadId);
  }

  async findChosenModel(threadId: string): Promise<string | undefined> {
    return (await this.engine.open()).findChosenModel(threadId);
  }

  async keepThreadModel(threadId: string, modelId: string): Promise<AgentThreadSummary> {
    return (await this.engine.open()).keepThreadModel(threadId, modelId);
  }

  /** The conversation that goes on in a chat outside the application. */
  async findThreadBySessionKey(
    vaultId: string,
    agentId: string,
    sessionKey: string,
  ): Promise<string | undefined> {
    return (await this.engine.open()).findThreadBySessionKey(vaultId, agentId, sessionKey);
  }

  async listThreadsByAgentForVault(
    vaultId: string,
    agentId: string,
    status: "active",
  ): Promise<ThreadWithScope[]> {
    return listThreadsWithScope(await this.engine.openThreads(), vaultId, { agentId, status });
  }

  async widenProjectThreads(vaultId: string, projectId: number, wider: WiderScope): Promise<void> {
    await widenProjectThreads(await this.engine.openThreads(), vaultId, projectId, wider);
  }

  stopAllAnswers(): Promise<void> {
    return this.engine.stopAllAnswers();
  }

  async stopAnswersOfAgent(agentId: string): Promise<void> {
    const threadIds = await this.#listThreadsOfAgent(agentId);
    if (threadIds.length > 0) await (await this.engine.open()).engine.stopAnswers(threadIds);
  }

  async deleteThreadsOfAgent(agentId: string): Promise<void> {
    const threadIds = await this.#listThreadsOfAgent(agentId);
    if (threadIds.length > 0) await (await this.engine.open()).engine.deleteThreads(threadIds);
    await this.#workspaces.deleteFilesOfAgent(agentId);
  }

  async #listThreadsOfAgent(agentId: string): Promise<string[]> {
    const threads = await (await this.engine.openThreads()).listAllOfAgent(agentId);
    return threads.map(({ id }) => id);
  }

  /** What keeps the files that go with messages, also those for programs outside. */
  openAttachmentServices(): Promise<OpenAttachmentServices> {
    return this.#openAttachments();
  }

  /** For a program outside that answers in a conversation: it can read there what was attached. */
  bindRunScope(context: ExecutionContext, scope: RunScope): void {
    this.#runScopes.bind(context, scope);
  }

  // Agents and their models

  /** Ready to use, although its providers may not be set up yet. */
  getAgentRegistry(): Promise<AgentRegistry> {
    return this.#providers.getHost();
  }

  isDegraded(): Promise<boolean> {
    return this.#providers.isDegraded();
  }

  /** Who answers what comes from outside into the user's vault. */
  async getOrCreateConnectionAgent(): Promise<ConnectionAgent | undefined> {
    const vaultId = await getActiveVaultId();
    if (!vaultId) return undefined;
    const registry = await this.getAgentRegistry();
    const { config } = await registry.getOrCreateConnectionAgent({ vaultId });
    return { agentId: config.id, vaultId };
  }

  async getConnectionAgentConfig(vaultId: string): Promise<ConnectionAgentConfig> {
    return (await this.engine.open()).engine.getConnectionAgentConfig(vaultId);
  }

  async setConnectionAgentConfig(agentId: string, patch: ConnectionAgentConfigPatch): Promise<void> {
    await (await this.engine.open()).engine.setConnectionAgentConfig(agentId, patch);
  }

  removeProjectAgentById(agentId: string): Promise<void> {
    return this.#refreshAgent(agentId);
  }

  getProviderManager(): ProviderManager | undefined {
    return this.#providers.getProviderManager();
  }

  refreshProviders(reason: string, details?: Readonly<Record<string, unknown>>): Promise<boolean> {
    return this.#providers.refreshProviders(reason, details);
  }

  wakeProviders(): Promise<void> {
    return this.#providers.wakeProviders();
  }

  // Approvals

  async getHITLManager(): Promise<HITLManager> {
    return (await this.#approvals.open()).manager;
  }

  async getJobStore(): Promise<SQLiteJobStore> {
    return (await this.#approvals.open()).jobStore;
  }

  /** Takes the answer that the user gives through a chat bot. */
  async respondToConnectionHITL(requestId: string, accepted: boolean): Promise<void> {
    const { desk } = await this.#approvals.open();
    await desk.respondToConnectionHITL(requestId, accepted);
  }

  /** To be called before anything stops or is waited for: no answer takes the application's end for a refusal. */
  expectEnd(): void {
    this.#isEnding = true;
    this.engine.expectEnd();
  }

  override async cleanup(): Promise<void> {
    this.expectEnd();
    this.#retention.stop();
    this.#workspaces.dispose();
    await this.#former.close();
    await this.engine.close();
    // Until here, whoever still asks something waits as if the user had yet to answer.
    await this.#approvals.close();
    findService(ServiceTokens.ActionRegistry)?.setHITLAdapter(undefined);
    await this.#threads.shutdown();
    await super.cleanup();
  }

  /** What actions ask before they let agents do something. */
  #guardActions(): void {
    const actions = findService(ServiceTokens.ActionRegistry);
    actions?.setHITLAdapter(this.#approvals);
    actions?.setStandingApprovals((agentId) =>
      readStandingApprovals(createSystemDatabaseAPI().get("actors.db"), agentId),
    );
    actions?.setConnectionPolicies(async (agentId) =>
      (await this.getAgentRegistry()).getConnectionActionPolicies(agentId),
    );
  }

  #answerRequests(): void {
    answerFileRequests(this, this.#workspaces);
    answerChangeRequests(this, this.#parts.dbInfra.connectionManager);
    answerChatRequests(this);
    answerThreadRequests(this);
    answerApprovalRequests(this, this.#approvals);
    answerMemoryRequests(this, { ...this.#parts, former: this.#former });
    answerProviderRequests(this, this.#providers);
    answerAgentRequests(this, {
      getActiveUserId: async () => (await this.#parts.contextService.getActiveUserContext()).actorId,
      refreshAgent: (id) => this.#refreshAgent(id),
    });
  }

  get #forgetting() {
    return {
      host: this.engine,
      workspaces: this.#workspaces,
      approvals: this.#approvals,
      refreshAgent: (id: string) => this.#refreshAgent(id),
    };
  }

  async #refreshAgent(id: string): Promise<void> {
    await (await this.#providers.findHost())?.refreshAgent(id);
    const isGone = !(await new AgentStorage(createSystemDatabaseAPI()).getAgent(id));
    if (isGone) await this.#approvals.withdrawQuestionsOf(id);
  }
}
