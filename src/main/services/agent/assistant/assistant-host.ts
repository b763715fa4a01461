import type { ActiveChat } from "../../../../../shared/agent/agent-threads.ts";
import type { AppStateSnapshot } from "../../../../../shared/agent/app-state-snapshot.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { ExecutionContextService } from "../../../database/context/execution-context-service.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { openOnce } from "../../../libs/open-once.ts";
import type { VaultQueryThreads } from "../../vault-query/vault-query-threads.ts";
import type { AgentRegistry } from "../agents/agent-registry.ts";
import type { ApprovalService } from "../approvals/approval-service.ts";
import type { RunScopes } from "../attachments/actions/run-scopes.ts";
import type { OpenAttachmentServices } from "../attachments/open-attachment-services.ts";
import { publishAppStateSnapshot } from "../events/publish-app-state-snapshot.ts";
import type { FormerConversations } from "../forgetting/former-conversations.ts";
import { hasUnfinishedJobs } from "../jobs/has-unfinished-jobs.ts";
import { openMemoryDatabase } from "../memory/open-memory-database.ts";
import type { ThreadMetadata } from "../memory/threads/agent-thread.ts";
import type { ThreadManager } from "../memory/threads/thread-manager.ts";
import type { ToolRateLimitPolicy } from "../policy/tool-rate-limit-policy.ts";
import type { AgentWorkspaces } from "../workspace/agent-workspaces.ts";
import type { Assistant } from "./assistant.ts";

export interface AssistantHostParts {
  readonly eventBus: CentralEventBus;
  readonly dbInfra: DatabaseInfrastructure;
  readonly contextService: ExecutionContextService;
  readonly threads: VaultQueryThreads;
  readonly approvals: ApprovalService;
  /** The one that the registry's agents heed. */
  readonly rateLimit: ToolRateLimitPolicy;
  readonly runScopes: RunScopes;
  readonly getRegistry: () => Promise<AgentRegistry>;
  readonly openAttachments: () => Promise<OpenAttachmentServices>;
  readonly workspaces: AgentWorkspaces;
  readonly traces: FormerConversations;
}

const logger = OTelLoggerFactory.getLogger("kestrune.subsystem.agent-subsystem");

/** Opens the assistant and its databases when somebody first needs them: many starts of the application don't. */
export class AssistantHost {
  readonly #parts: AssistantHostParts;
  readonly #endFormerRuns = openOnce(async () => {
    const { endFormerRuns } = await import("../events/end-former-runs.ts");
    await endFormerRuns({ ...this.#parts, logger });
  });
  readonly #endFormerCommands = openOnce(async () => {
    const { CommandArtifactStore } = await import("../memory/history/compaction/command-artifact-store.ts");
    await new CommandArtifactStore(await this.#openMemory()).failInterrupted();
  });
  #opened: Promise<Assistant> | undefined;
  #isEnding = false;
  #isClosed = false;
  #appState: AppStateSnapshot | undefined;

  constructor(parts: AssistantHostParts) {
    this.#parts = parts;
  }

  async open(): Promise<Assistant> {
    if (this.#isClosed) throw new Error("The assistant has ended");
    this.#opened ??= this.#start().catch((error: unknown) => {
      this.#opened = undefined;
      throw error;
    });
    return this.#opened;
  }

  /** Has the answers written that the application's last end interrupted. Never fails. */
  async resume(): Promise<void> {
    try {
      await this.#endFormerRuns();
      if (this.#hasWork()) await this.open();
    } catch (error) {
      logger.error("Interrupted answers could not be resumed", { error: messageOf(error) });
    }
  }

  /** The answers that are wanted, written or interrupted. */
  async listActiveChats(): Promise<ActiveChat[]> {
    return this.#hasWork() ? (await this.open()).engine.listActiveChats() : [];
  }

  async stopAllAnswers(): Promise<void> {
    if (this.#hasWork()) await (await this.open()).engine.stopAllAnswers();
  }

  /** For the assistant to know what the user has before them. */
  noteAppState(snapshot: AppStateSnapshot): void {
    this.#appState = publishAppStateSnapshot(this.#parts.eventBus, snapshot);
  }

  /** What was said, for those who need no assistant. */
  async openMemory(): Promise<QueryConnection> {
    await this.#endFormerCommands();
    return this.#openMemory();
  }

  async openThreads(): Promise<ThreadManager> {
    const { ThreadManager } = await import("../memory/threads/thread-manager.ts");
    return new ThreadManager(await this.openMemory());
  }

  async getThreadMetadata(threadId: string): Promise<ThreadMetadata | null> {
    return (await (await this.openThreads()).get(threadId))?.metadata ?? null;
  }

  /** Resolves when no answer is wanted or written in the conversation. */
  async waitForThreadChatSettlement(threadId: string): Promise<void> {
    const assistant = await this.#opened?.catch(() => undefined);
    await assistant?.engine.waitForThreadChatSettlement(threadId);
  }

  /** From now on nothing is answered. What was said can still be read and kept. */
  expectEnd(): void {
    this.#isEnding = true;
    this.#opened?.then(
      ({ engine }) => engine.expectEnd(),
      () => {},
    );
  }

  /** For good. */
  async close(): Promise<void> {
    this.#isClosed = true;
    const assistant = await this.#opened?.catch(() => undefined);
    this.#opened = undefined;
    await assistant?.engine.cleanup();
  }

  #hasWork(): boolean {
    const { connectionManager } = this.#parts.dbInfra;
    return this.#opened !== undefined || hasUnfinishedJobs(connectionManager.getDatabasePath("jobs.db"));
  }

  #openMemory(): Promise<QueryConnection> {
    return openMemoryDatabase(this.#parts.dbInfra, this.#parts.eventBus);
  }

  async #start(): Promise<Assistant> {
    await this.#endFormerRuns();
    const { openAssistant } = await import("./open-assistant.ts");
    const parts = { ...this.#parts, readAppState: () => this.#appState };
    const assistant = await openAssistant(parts, await this.openMemory());
    if (this.#isEnding) assistant.engine.expectEnd();
    return assistant;
  }
}
