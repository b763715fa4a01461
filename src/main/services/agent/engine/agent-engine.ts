import type { AgentEventType } from "../../../../../shared/agent/agent-event-type.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { ExecutionContextService } from "../../../database/context/execution-context-service.ts";
import type { DatabaseAPI } from "../../../database/database-api.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import type { ActionRegistry } from "../../action-registry/action-registry.ts";
import type { CollectionService } from "../../collections/collection-service.ts";
import type { ReceiptStore } from "../../receipts/receipt-store.ts";
import type { AgentRegistry } from "../agents/agent-registry.ts";
import { AgentStorage } from "../agents/agent-storage.ts";
import type { HITLManager } from "../approvals/hitl-manager.ts";
import type { SQLiteJobStore } from "../jobs/sqlite-job-store.ts";
import type { AttachmentGrantService } from "../memory/attachments/attachment-grant-service.ts";
import { SummaryCheckpointStore } from "../memory/history/checkpoints/summary-checkpoint-store.ts";
import { CommandArtifactStore } from "../memory/history/compaction/command-artifact-store.ts";
import { StepJournalStore } from "../memory/journal/step-journal-store.ts";
import { openMemoryStores } from "../memory/open-memory-stores.ts";
import type { ThreadScopeLock } from "../memory/scope/thread-scope-lock.ts";
import type { ThreadMetadata } from "../memory/threads/agent-thread.ts";
import type { ToolRateLimitPolicy } from "../policy/tool-rate-limit-policy.ts";
import type { ProviderManager } from "../providers/provider-manager.ts";
import { type Workflow, WorkflowRegistry } from "../workflows/workflow-registry.ts";
import type { AgentWorkspaceService } from "../workspace/agent-workspace-service.ts";
import { BusPublisher } from "./bus-publisher.ts";
import type { EngineStores } from "./engine-stores.ts";
import { ThreadAuthority } from "./thread-authority.ts";
import { ThreadSettlements } from "./thread-settlements.ts";

export interface AgentEngineOptions {
  readonly eventBus: CentralEventBus;
  /** "live" unless something else is said. */
  readonly runMode?: string;
  readonly executionStore: SQLiteJobStore;
  readonly hitlManager: HITLManager;
  readonly agentRegistry: AgentRegistry;
  /** The one that the registry's agents heed. */
  readonly toolRateLimitPolicy: ToolRateLimitPolicy;
  readonly memoryDb: QueryConnection;
  /** For the application's own databases. */
  readonly database: DatabaseAPI;
  readonly dbInfra: DatabaseInfrastructure;
  readonly actionRegistry: ActionRegistry;
  readonly contextService: ExecutionContextService;
  readonly receiptStore?: ReceiptStore | undefined;
  /** Asked on every use. */
  readonly collectionServiceProvider?: () => CollectionService | undefined;
  readonly attachmentWorkspaceService?: AgentWorkspaceService | undefined;
  readonly attachmentGrantService?: AttachmentGrantService | undefined;
  readonly workflows?: Readonly<Record<string, Workflow>>;
}

/** Runs the assistant's conversations: one answer at a time, each a job that outlives the process. */
export class AgentEngine {
  readonly workflowRegistry = new WorkflowRegistry();
  readonly #options: AgentEngineOptions;
  readonly #stores: EngineStores;
  readonly #publisher: BusPublisher;
  readonly #settlements = new ThreadSettlements();
  readonly #authority: ThreadAuthority;

  constructor(options: AgentEngineOptions) {
    const { eventBus, runMode = "live", agentRegistry: registry, memoryDb: connection } = options;
    this.#options = options;
    this.#stores = {
      ...{ connection, ...openMemoryStores(connection) },
      summaryCheckpointStore: new SummaryCheckpointStore(connection),
      commandArtifactStore: new CommandArtifactStore(connection),
      stepJournalStore: new StepJournalStore(connection),
    };
    this.#publisher = new BusPublisher({ eventBus, registry, runMode });
    this.#authority = new ThreadAuthority({
      ...{ registry, threadManager: this.#stores.threadManager },
      storage: new AgentStorage(options.database),
    });
    this.workflowRegistry.registerAll(options.workflows ?? {});
  }

  getHITLManager(): HITLManager {
    return this.#options.hitlManager;
  }

  getProviderManager(): ProviderManager {
    return this.#options.agentRegistry.getProviderManager();
  }

  get isDegraded(): boolean {
    return this.#options.agentRegistry.isDegraded;
  }

  publish(type: AgentEventType, data: unknown, agentId?: string): void {
    this.#publisher.publish(type, data, agentId);
  }

  getThreadMetadata(threadId: string): Promise<ThreadMetadata | null> {
    return this.#authority.getThreadMetadata(threadId);
  }

  updateThreadMetadata(threadId: string, patch: ThreadMetadata): Promise<void> {
    return this.#authority.updateThreadMetadata(threadId, patch);
  }

  getParsedThreadScopeLock(threadId: string): Promise<ThreadScopeLock | null> {
    return this.#authority.getParsedThreadScopeLock(threadId);
  }

  requireThreadAgentBinding(threadId: string): Promise<{ readonly creatorAgentId: string | null }> {
    return this.#authority.requireThreadAgentBinding(threadId);
  }

  resolveAgentProjectId(agentId: string | undefined, vaultId?: string): Promise<string | null> {
    return this.#authority.resolveAgentProjectId(agentId, vaultId);
  }

  /** Resolves when no answer is wanted or written in the conversation. */
  waitForThreadChatSettlement(threadId: string): Promise<void> {
    return this.#settlements.waitForThreadChatSettlement(threadId);
  }
}
