import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { DatabaseAPI } from "../../../database/database-api.ts";
import type { ActionRegistry } from "../../action-registry/action-registry.ts";
import type { AgentRegistry } from "../agents/agent-registry.ts";
import { AgentStorage } from "../agents/agent-storage.ts";
import { ActionRegistryHITLAdapter } from "../approvals/action-registry-hitl-adapter.ts";
import type { HITLManager } from "../approvals/hitl-manager.ts";
import { ErrorNotificationManager } from "../errors/error-notification-manager.ts";
import type { SQLiteJobStore } from "../jobs/sqlite-job-store.ts";
import type { ToolRateLimitPolicy } from "../policy/tool-rate-limit-policy.ts";
import { ModelExpenses } from "../usage/model-expenses.ts";
import { UsageTracker } from "../usage/usage-tracker.ts";
import { type Workflow, WorkflowRegistry } from "../workflows/workflow-registry.ts";
import { BusPublisher } from "./bus-publisher.ts";
import type { ChatRunnerParts } from "./chat/chat-runner-parts.ts";
import { findLockedKey } from "./chat/find-locked-key.ts";
import { resolveCostPreviewThresholdUsd } from "./chat/resolve-cost-preview-threshold-usd.ts";
import { JobManager } from "./jobs/job-manager.ts";
import { JobRunner } from "./jobs/job-runner.ts";
import { LiveAnswers } from "./live-answers.ts";
import { openEngineStores } from "./open-engine-stores.ts";
import { ThreadAuthority } from "./thread-authority.ts";
import { ThreadSettlements } from "./thread-settlements.ts";
import { AssistantDirectory } from "./threads/assistant-directory.ts";
import { ConnectionAgentSettings } from "./threads/connection-agent-settings.ts";
import { ThreadDesk } from "./threads/thread-desk.ts";
import { ThreadEndings, type ThreadEndingsParts } from "./threads/thread-endings.ts";
import { ThreadFork } from "./threads/thread-fork.ts";
import { ThreadHistory } from "./threads/thread-history.ts";
import { ThreadSummaries } from "./threads/thread-summaries.ts";
import { WorkflowRunner } from "./threads/workflow-runner.ts";

export interface AgentEngineOptions
  extends Pick<
    ChatRunnerParts,
    | ("runScopes" | "receiptStore" | "readAppState" | "collectionServiceProvider")
    | ("memoryRetrieval" | "derivedContextProvider" | "openAttachmentServices")
  > {
  readonly eventBus: CentralEventBus;
  /** Resolves once the user's keys can be read. */
  readonly whenSecretsOpen: () => Promise<void>;
  /** "live" unless something else is said. */
  readonly runMode?: string;
  readonly executionStore: SQLiteJobStore;
  readonly hitlManager: HITLManager;
  readonly agentRegistry: AgentRegistry;
  /** The one that the registry's agents heed. */
  readonly toolRateLimitPolicy: ToolRateLimitPolicy;
  readonly memoryDb: QueryConnection;
  /** For the application's own databases, as the application itself. */
  readonly database: DatabaseAPI;
  readonly actionRegistry: ActionRegistry;
  readonly contextService: NonNullable<ChatRunnerParts["contextService"]>;
  readonly workflows?: Readonly<Record<string, Workflow>>;
  /** Where the files of conversations are. */
  readonly workspaces?: ThreadEndingsParts["workspaces"];
}

/** Puts together whoever does the engine's work. */
export function buildEngineParts(options: AgentEngineOptions) {
  const { eventBus, executionStore, hitlManager, agentRegistry: registry } = options;
  const { database, memoryDb, contextService, workspaces } = options;
  const stores = openEngineStores(memoryDb);
  const { threadManager, messageStore } = stores;
  const storage = new AgentStorage(database);
  const publisher = new BusPublisher({ eventBus, registry, runMode: options.runMode ?? "live" });
  const authority = new ThreadAuthority({ threadManager, registry, storage });
  const settlements = new ThreadSettlements();
  const jobManager = new JobManager(
    executionStore,
    new ErrorNotificationManager({ eventBus, hitlManager, autoCreateHITL: true }),
  );
  const workflows = new WorkflowRegistry();
  workflows.registerAll(options.workflows ?? {});

  const expenses = new ModelExpenses(new UsageTracker(database));
  const workflowRunner = new WorkflowRunner({ workflows, publisher });

  const summaries = new ThreadSummaries({ messageStore, storage });
  const ends = { jobStore: executionStore, jobs: jobManager, settlements, workspaces };
  return {
    ...{ stores, publisher, authority, settlements, jobManager, workflows },
    answers: new LiveAnswers(eventBus),
    jobRunner: new JobRunner({
      ...{ store: executionStore, settlements, publisher },
      turnKeeper: { hasAnswer: async () => false },
      findObstacle: (job) => findLockedKey(registry, options.whenSecretsOpen, job),
      executors: {
        workflow: (job, signal) => workflowRunner.executeWorkflowJob(job, signal),
      },
    }),
    fork: new ThreadFork({
      ...{ stores, summaries, publisher, registry, expenses },
      approvals: new ActionRegistryHITLAdapter(hitlManager, eventBus, { contextService }),
      resolveCostPreviewThresholdUsd: () => resolveCostPreviewThresholdUsd(contextService),
    }),
    directory: new AssistantDirectory({ registry, workflows }),
    connectionAgents: new ConnectionAgentSettings({ registry, storage }),
    desk: new ThreadDesk({
      ...{ connection: memoryDb, threadManager, summaries, storage, publisher, workspaces },
    }),
    history: new ThreadHistory(stores, summaries),
    endings: new ThreadEndings({ ...ends, stores, summaries, publisher }),
  };
}
