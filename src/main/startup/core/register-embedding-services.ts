/*
 * Builds the services for search by meaning on top of the bound store of vectors, and offers a
 * substitute for when there is no such store. One query embedding, one hybrid search and one
 * settings storage are created and shared: the search uses the embedding, and the
 * EmbeddingSubsystem gets the search and the storage. Clusters found by a search travel back
 * through a callback to the event bus. The substitute binds nothing and only answers the window's
 * requests with an error.
 */
import { EmbeddingIpcChannel, HybridSearchEventType } from "../../../../shared/channels/embeddings.ts";
import type { DIContainer } from "../../core/container/di-container.ts";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { createBusEvent } from "../../core/event-bus/bus-event.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import type { DatabaseInfrastructure } from "../../database/database-infrastructure.ts";
import { SettingsStorage } from "../../database/storage/settings-storage.ts";
import { messageOf } from "../../libs/message-of.ts";
import { EmbeddingSubsystem } from "../../services/embeddings/embedding-subsystem.ts";
import { getLocalLlamaStatusStore } from "../../services/embeddings/local-llama-status-store.ts";
import { LazyQueryEmbedding } from "../../services/embeddings/query/lazy-query-embedding.ts";
import type { SearchClusterDetectedPayload } from "../../services/search/clusters/search-cluster-detected.ts";
import { LazyHybridSearch } from "../../services/search/hybrid/lazy-hybrid-search.ts";
import { getRuntimeShutdownBarrier } from "../life/runtime-shutdown-barrier.ts";

const SINGLETON = { type: "singleton" };

const logger = OTelLoggerFactory.getLogger("kestrune.startup");

/** Binds what embeds searches, and what tells the window about embeddings. Never fails. */
export function registerEmbeddingServices(container: DIContainer, database: DatabaseInfrastructure): void {
  try {
    const { connectionManager, migrationManager } = database;
    // Must be bound already, which is why the caller checks for the binding before it calls this
    // function.
    const vectorInfra = container.resolve(ServiceTokens.VectorInfrastructure);
    const workerPool = container.resolve(ServiceTokens.WorkerPoolSubsystem);
    // Uses the storage of the settings subsystem where there is one, so that both work through the
    // same object. Otherwise a new one is made on the same database.
    const settingsStorage =
      findService(ServiceTokens.SettingsSubsystem)?.getStorage() ?? new SettingsStorage(database);
    const queryEmbedding = new LazyQueryEmbedding({
      connectionManager,
      migrationManager,
      vectorInfra,
      workerPool,
      settingsStorage,
    });
    container.rebind(ServiceTokens.QueryEmbeddingService, queryEmbedding, SINGLETON);
    container.rebind(ServiceTokens.LocalLlamaStatusStore, getLocalLlamaStatusStore(), SINGLETON);
    // Given a function instead of the finished options, because the data grid subsystem is
    // resolved in it: that one need not be bound yet when the search is registered, only when the
    // function is called.
    const hybridSearch = new LazyHybridSearch(() => ({
      queryEmbeddingService: queryEmbedding,
      vectorInfra,
      dbInfra: database,
      workerPool,
      readers: container.resolve(ServiceTokens.DataGridQuerySubsystem).readers,
      publishClusterEvent: (payload) => publishClusterEvent(container, payload),
    }));
    container.rebind(ServiceTokens.HybridSearchService, hybridSearch, SINGLETON);
    // Gets the very objects bound above, so requests from the window and searches from elsewhere
    // meet the same hybrid search.
    const subsystem = new EmbeddingSubsystem(
      container.resolve(ServiceTokens.CentralEventBus),
      workerPool,
      connectionManager,
      hybridSearch,
      settingsStorage,
      migrationManager,
      vectorInfra,
    );
    container.rebind(ServiceTokens.EmbeddingSubsystem, subsystem, SINGLETON);
    // Registered before the initialization begins, so that a quit during it still shuts the
    // subsystem down.
    getRuntimeShutdownBarrier().stopFirst("embedding", () => subsystem.shutdown());
    // Runs on without being awaited, so the line logged below says that the subsystem is
    // registered, not that it is ready. A rejection is only logged, and the bindings stay.
    subsystem
      .initialize()
      .catch((error) => logger.error("Failed to initialize EmbeddingSubsystem", { error: messageOf(error) }));
    logger.info("EmbeddingSubsystem registered");
  } catch (error) {
    logger.error("Failed to register EmbeddingSubsystem", { error: messageOf(error) });
  }
}

function publishClusterEvent(container: DIContainer, payload: SearchClusterDetectedPayload): void {
  const { actionInvocationId, agentTurnId } = payload;
  // Spreading undefined adds nothing, so an identifier that the payload lacks leaves no key
  // behind. A payload with the actionInvocationId "a1" and no agentTurnId gives an event with the
  // correlationId "a1" and without an executionId.
  const event = createBusEvent({
    type: HybridSearchEventType.SEARCH_CLUSTER_DETECTED,
    category: "SYSTEM",
    severity: "info",
    ...(actionInvocationId && { correlationId: actionInvocationId }),
    ...(agentTurnId && { executionId: agentTurnId }),
    metadata: { source: "hybrid-search" },
    data: payload,
  });
  // The bus is resolved at the time of publishing.
  container.resolve(ServiceTokens.CentralEventBus).publish(event);
}

/** Without a store of vectors, the window hears why there is no search by meaning. */
export function registerEmbeddingFallbackHandlers(reason: string): void {
  // Built once and shared by all channels, so every answer carries the time of the registration,
  // not of the request.
  const answer = {
    success: false,
    error: { message: reason, code: "VECTOR_UNAVAILABLE" },
    metadata: { subsystem: "embedding", timestamp: Date.now() },
  };
  const channels = Object.values(EmbeddingIpcChannel);
  const { requests } = getPlatformShell();
  for (const channel of channels) {
    // Removes a handler that may already be there, so that the fallback takes its place on the
    // channel.
    requests.removeHandler(channel);
    requests.handle(channel, () => answer);
  }
  logger.info("Registered fallback embedding IPC handlers", { channels });
}
