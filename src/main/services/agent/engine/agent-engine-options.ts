import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { DatabaseAPI } from "../../../database/database-api.ts";
import type { ActionRegistry } from "../../action-registry/action-registry.ts";
import type { AgentRegistry } from "../agents/agent-registry.ts";
import type { HITLManager } from "../approvals/hitl-manager.ts";
import type { SQLiteJobStore } from "../jobs/sqlite-job-store.ts";
import type { ToolRateLimitPolicy } from "../policy/tool-rate-limit-policy.ts";
import type { Workflow } from "../workflows/workflow-registry.ts";
import type { AgentWorkspaces } from "../workspace/agent-workspaces.ts";
import type { ChatRunnerParts } from "./chat/chat-runner-parts.ts";
import type { ThreadEndingsParts } from "./threads/thread-endings.ts";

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
  readonly workspaces?: Pick<AgentWorkspaces, "open" | "listAttached">;
  /** Deletes what former conversations have left elsewhere. */
  readonly traces: ThreadEndingsParts["traces"];
}
