/*
 * Assembles an AgentEngine from the caller's parts, from services found in the container and from
 * one memory connection, then initializes it and hands it to an Assistant. The context sources,
 * the engine and the thread manager share that connection. Without the action registry the opening
 * fails, whereas without collections the engine is still built.
 */
import type { AppStateSnapshot } from "../../../../../shared/agent/app-state-snapshot.ts";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { createSystemDatabaseAPI } from "../../../database/create-system-database-api.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { CollectionService } from "../../collections/collection-service.ts";
import { AgentEngine } from "../engine/agent-engine.ts";
import { ThreadManager } from "../memory/threads/thread-manager.ts";
import { createWorkflows } from "../workflows/create-workflows.ts";
import { Assistant } from "./assistant.ts";
import type { AssistantHostParts } from "./assistant-host.ts";
import { createContextSources } from "./create-context-sources.ts";

interface AssistantParts extends AssistantHostParts {
  /** What the user has before them. */
  readonly readAppState: () => AppStateSnapshot | undefined;
}

const logger = OTelLoggerFactory.getLogger("kestrune.subsystem.agent-subsystem");

/** Starts the engine over the application's own services. It goes on with what was interrupted. */
export async function openAssistant(parts: AssistantParts, memory: QueryConnection): Promise<Assistant> {
  const { eventBus, contextService, approvals, rateLimit, runScopes, openAttachments } = parts;
  const { workspaces, traces } = parts;
  // Both come from one open(), so the engine's execution store and its hitlManager belong
  // together.
  const { jobStore, manager } = await approvals.open();
  const registry = await parts.getRegistry();
  const actionRegistry = findService(ServiceTokens.ActionRegistry);
  // Checked before the engine is built, so the caller gets this message and no half-made
  // Assistant.
  if (!actionRegistry) throw new Error("The assistant needs the application's actions");
  const engine = new AgentEngine({
    eventBus,
    contextService,
    runScopes,
    actionRegistry,
    readAppState: parts.readAppState,
    executionStore: jobStore,
    hitlManager: manager,
    agentRegistry: registry,
    toolRateLimitPolicy: rateLimit,
    workspaces,
    traces,
    ...createContextSources(parts, memory),
    memoryDb: memory,
    database: createSystemDatabaseAPI(),
    receiptStore: findService(ServiceTokens.ReceiptStore),
    collectionServiceProvider: findCollections,
    // The service is looked up when the engine calls this, not while the engine is being built.
    // Opening is awaited before the wait for availability. If no service is found, both steps are
    // skipped and the promise simply resolves.
    whenSecretsOpen: async () => {
      const encryption = findService(ServiceTokens.EncryptionService);
      await encryption?.openSilently();
      await encryption?.whenEncryptionAvailable();
    },
    openAttachmentServices: openAttachments,
    workflows: createWorkflows(registry.getProviderManager()),
  });
  // Awaited before the Assistant exists: if it fails, openAssistant rejects and nobody receives an
  // Assistant over an engine that did not start.
  await engine.initialize();
  return new Assistant({ engine, registry, contextService, runScopes, threads: new ThreadManager(memory) });
}

/**
 * Handed to the engine as a function. A subsystem that is not registered gives undefined silently;
 * one whose getService throws gives undefined with a warning.
 */
function findCollections(): CollectionService | undefined {
  try {
    return findService(ServiceTokens.CollectionSubsystem)?.getService();
  } catch (error) {
    const message = "Collection context source unavailable — block-context source disabled";
    logger.warn(message, { error: messageOf(error) });
    return undefined;
  }
}
