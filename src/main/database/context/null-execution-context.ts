/*
 * Provides one shared context for places that need a context although nobody acts. It has no
 * vaults, empty permission lists and model quotas of 0, and both its persistence and its bus do
 * nothing. Its state passes the same validation as any other, and the methods that would replace
 * it are overridden to do nothing.
 */
import type { ContextPersistence } from "./context-persistence.ts";
import { ExecutionContext } from "./execution-context.ts";
import { DEFAULT_COST_PREVIEW_THRESHOLD_USD, type ExecutionContextState } from "./execution-context-state.ts";

/**
 * Reads find nothing and writes vanish, so even an explicit flush leaves no trace.
 */
const NOTHING_STORED: ContextPersistence = {
  loadExecutionContext: () => undefined,
  saveExecutionContext: () => {},
  getCredential: () => undefined,
  setCredential: () => {},
  removeCredential: () => {},
  listCredentialKeys: () => [],
};

const NOBODY_LISTENS = { publish: () => {}, subscribe: () => () => {}, getEvents: () => [] };

// Quotas and times of 1 are the smallest that count as valid.
const NO_RIGHTS: ExecutionContextState = {
  id: "null-execution-context",
  type: "app",
  actorId: "null",
  userConfig: { costPreviewThresholdUsd: DEFAULT_COST_PREVIEW_THRESHOLD_USD },
  environment: { vaults: [], appDataPath: "", workingDirectory: "" },
  capabilities: {
    filesystem: {
      permissions: { readable: [], writable: [], deletable: [] },
      quotas: { maxFileSize: 1, maxTotalSize: 1, maxOperationsPerMinute: 1 },
    },
    llm: { providers: [], quotas: { maxCallsPerDay: 0, maxTokensPerCall: 0, maxConcurrentCalls: 0 } },
    commands: { allowedCommands: [] },
    network: { allowedDomains: [] },
    data: { allowedVaults: [], canCreateVaults: false, canDeleteVaults: false },
  },
  runtime: { sessionId: "null", sessionStarted: 1, lastActivity: 1, openFiles: [], activeProcesses: [] },
  app: { version: "0.0.0", environment: "test", startedAt: 1 },
};

/** Fills a context's place where nobody acts. It never changes. */
export class NullExecutionContext extends ExecutionContext {
  constructor() {
    super(NOTHING_STORED, NOBODY_LISTENS, NO_RIGHTS, { autoPersist: false });
  }

  /**
   * Calls are ignored without an error, so code that holds it as an ordinary context can run
   * unchanged.
   */
  override updatePath(): void {}
  override updateWithProducer(): void {}
  override setState(): void {}
}

/**
 * Built on import and shared by every importer, which is why it must not be changeable.
 */
export const NULL_EXECUTION_CONTEXT = new NullExecutionContext();
