/*
 * Puts off loading the modules for embedding a search until a call needs them. The calls that
 * embed or look up a collection wait for one shared service, which is built from the given parts
 * on first use. Dropping it also drops the model info, the provider and the record of backfills
 * that it holds, so the next call starts afresh from the same parts.
 */
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { SettingsStorage } from "../../../database/storage/settings-storage.ts";
import { getFlagCache } from "../../settings/flag-cache.ts";
import type { QueryEmbeddingService, QueryEmbeddingServices } from "./query-embedding-service.ts";

export interface QueryEmbeddings extends Pick<QueryEmbeddingService, "embedQuery" | "resolveCollectionInfo"> {
  /** To be called when a vault has changed its model. */
  forgetModels(): void;
}

export interface LazyQueryEmbeddingParts
  extends Pick<
    QueryEmbeddingServices,
    "connectionManager" | "migrationManager" | "vectorInfra" | "workerPool"
  > {
  readonly settingsStorage: SettingsStorage;
}

const RETRIES = {
  maxRetries: 3,
  strategy: "exponential",
  baseDelayMs: 500,
  maxDelayMs: 10_000,
  jitter: 0.25,
} as const;

/** Embeds searches. What it takes for that is loaded with the first one. */
export class LazyQueryEmbedding implements QueryEmbeddings {
  readonly #parts: LazyQueryEmbeddingParts;
  /**
   * Holds the promise and not the finished service, so that calls which arrive during the loading
   * wait for the same instance.
   */
  #service: Promise<QueryEmbeddingService> | undefined;

  constructor(parts: LazyQueryEmbeddingParts) {
    this.#parts = parts;
  }

  async embedQuery(...request: Parameters<QueryEmbeddings["embedQuery"]>) {
    return (await this.#load()).embedQuery(...request);
  }

  async resolveCollectionInfo(...request: Parameters<QueryEmbeddings["resolveCollectionInfo"]>) {
    return (await this.#load()).resolveCollectionInfo(...request);
  }

  forgetModels(): void {
    // Later calls get a new service with empty caches and so read the changed model at once, not
    // up to a minute later. Calls that already wait for the old service finish with it.
    this.#service = undefined;
  }

  #load(): Promise<QueryEmbeddingService> {
    this.#service ??= this.#create();
    return this.#service;
  }

  async #create(): Promise<QueryEmbeddingService> {
    // The settings are needed only to build the functions below; the other parts go to the service
    // as they are.
    const { settingsStorage, ...parts } = this.#parts;
    // The type imports at the top load nothing at run time, so it is these imports that bring in
    // the code, side by side.
    const [{ QueryEmbeddingService }, { RetryHandler }, { embeddingSecretAccess }, choices, local] =
      await Promise.all([
        import("./query-embedding-service.ts"),
        import("../../../core/errors/retry-handler.ts"),
        import("./embedding-secret-access.ts"),
        import("../operation/embedding-model-choice.ts"),
        import("../operation/resolve-local-embedding-model-path.ts"),
      ]);
    const choice = new choices.EmbeddingModelChoice({
      getSettingsStorage: () => settingsStorage,
      flags: getFlagCache(),
    });
    return new QueryEmbeddingService({
      ...parts,
      ...embeddingSecretAccess(),
      retryHandler: new RetryHandler(RETRIES, OTelLoggerFactory.getLogger("kestrune.startup")),
      isWanted: (modelKey) => choice.isWanted(modelKey),
      // The subsystem is looked up at each announcement. Where there is none, the search goes on
      // without one.
      announceSending: (provider) => findService(ServiceTokens.EmbeddingSubsystem)?.announceSending(provider),
      resolveLocalLlamaModelPath: () =>
        local.resolveLocalEmbeddingModelPath(settingsStorage, getFlagCache().getCurrentUserId()),
    });
  }
}
