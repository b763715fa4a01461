/*
 * Turns the text of a search into a vector that can be compared with those of the vault. It first
 * finds the collection's model and dimensions, from LanceDB through a worker where that is the
 * store, otherwise from the semantic database. Then come the user's consent, the API key and the
 * announcement, and only after these is the text given to a provider. Collection info is cached
 * for a minute, and the last provider until something it was built from changes. A vault without
 * comparable vectors ends in NothingEmbeddedError, which callers can tell from other failures.
 */
import { basename } from "node:path";
import type { RetryHandler } from "../../../core/errors/retry-handler.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import type { ConnectionManager } from "../../../database/connection/connection-manager.ts";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { MigrationManager } from "../../../database/migration/migration-manager.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import { messageOf } from "../../../libs/message-of.ts";
import {
  findSemanticCollection,
  type SemanticCollection,
} from "../../vectors/semantic/semantic-collection.ts";
import type { VectorCollectionInfo } from "../../vectors/vector-collection.ts";
import { isCloudModel } from "../operation/embedding-model-choice.ts";
import { createEmbeddingProvider } from "../providers/create-embedding-provider.ts";
import type { EmbeddingProvider } from "../providers/embedding-provider.ts";
import { l2Normalize } from "../providers/l2-normalize.ts";
import {
  backfillLanceDbFromSemanticDb,
  collectionTypeOf,
  DEFAULT_COLLECTION_KEY,
  openSemanticDb,
  type SearchedVectorStore,
} from "./backfill-lance-db-from-semantic-db.ts";
import {
  type EmbeddingModelKey,
  isPlaceholderModelKey,
  parseEmbeddingModelKey,
  readStoredModelKey,
} from "./embedding-model-key.ts";
import { getVectorCollectionViaWorker } from "./lance-db-worker-tasks.ts";
import { NothingEmbeddedError } from "./nothing-embedded-error.ts";
import { type EmbeddingSecretAccess, resolveEmbeddingApiKey } from "./resolve-embedding-api-key.ts";

export interface QueryEmbeddingServices extends EmbeddingSecretAccess {
  readonly connectionManager: Pick<ConnectionManager, "getConnection" | "getDatabasePath">;
  readonly retryHandler: RetryHandler;
  /**
   * Without it, or when its provider is "sqlite-vec", collection info comes from the semantic
   * database.
   */
  readonly vectorInfra?: SearchedVectorStore | undefined;
  /**
   * Required once LanceDB is the store, even if the model itself runs in the cloud.
   */
  readonly workerPool?: Pick<WorkerPoolSubsystem, "runTask"> | undefined;
  readonly migrationManager?: Pick<MigrationManager, "migrate"> | undefined;
  /**
   * Matters only for vaults embedded with "local-llama"; these can't be searched without it.
   */
  readonly resolveLocalLlamaModelPath?: (() => MaybePromise<string | undefined>) | undefined;
  /** Whether the user still wants texts to be compared with this model, "provider:model". */
  readonly isWanted?: ((modelKey: string) => Promise<boolean>) | undefined;
  /** Hears of each search that goes to a service on the internet. */
  readonly announceSending?: ((provider: string) => void) | undefined;
}

export interface CollectionModelInfo {
  /** "provider:model". */
  readonly model_key: string;
  /**
   * The length that each query vector must have.
   */
  readonly embedding_dim: number;
}

export interface QueryEmbedding {
  readonly embedding: readonly number[];
  /**
   * The key as the collection holds it, or the default in place of a placeholder. An alias such as
   * "local:" is not rewritten here.
   */
  readonly modelKey: string;
  readonly dimensions: number;
}

type MaybePromise<Value> = Value | Promise<Value>;

interface CachedProvider {
  /** Whatever it was built from. */
  readonly basis: string;
  readonly provider: EmbeddingProvider;
}

/**
 * The longest time for which a changed model can go unnoticed by a running service.
 */
export const COLLECTION_CACHE_TTL_MS = 60_000;

/** Embeds what a user searches for with the model that embedded the vault: other vectors can't be compared. */
export class QueryEmbeddingService {
  readonly #services: QueryEmbeddingServices;
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.features.query-embedding");
  #cachedProvider: CachedProvider | undefined;
  /**
   * Keyed by "vaultId:collectionKey". Failed lookups are not stored, so a vault that gets its
   * first vectors can be searched at once.
   */
  readonly #collectionInfoCache = new Map<string, { info: CollectionModelInfo; cachedAt: number }>();
  readonly #migratedVaults = new Set<string>();
  readonly #backfillAttemptedCollections = new Set<string>();

  constructor(services: QueryEmbeddingServices) {
    this.#services = services;
  }

  async embedQuery(
    vaultId: string,
    query: string,
    collectionKey = DEFAULT_COLLECTION_KEY,
  ): Promise<QueryEmbedding> {
    const info = await this.resolveCollectionInfo(vaultId, collectionKey);
    const { model_key: modelKey, embedding_dim: dimensions } = info;
    // Resolves aliases, so the question of consent below is put with the provider's proper name: a
    // stored "google:x" is asked about as "gemini:x".
    const model = parseEmbeddingModelKey(modelKey);
    // The vault keeps the vectors of a model that the user has given up until the next one can take over.
    if ((await this.#services.isWanted?.(`${model.provider}:${model.model}`)) === false) {
      throw new NothingEmbeddedError(`Searches are not to go to '${model.provider}' any more`);
    }
    // Throws when a cloud provider has no usable key. It has to come before the announcement,
    // which would otherwise report a search that never goes out.
    const apiKey = await resolveEmbeddingApiKey(model.provider, this.#services);
    if (isCloudModel(model)) this.#services.announceSending?.(model.provider);
    const provider = await this.#getOrCreateProvider(model, apiKey, dimensions);
    this.#logger.debug("Embedding query", { vaultId, modelKey, dimensions, queryLength: query.length });
    // Only the embedding call is repeated. Errors in finding the collection, the key or the
    // provider reach the caller at once.
    const vector = await this.#services.retryHandler.executeWithContext(() => provider.embedQuery(query), {
      operation: "embedQuery",
      serviceId: model.provider,
      metadata: { vaultId, modelKey },
    });
    // Catches a model that bears the right name but gives vectors of another size, say 384 numbers
    // where the vault has 768.
    if (vector.length !== dimensions) {
      throw new Error(`The query has ${vector.length} dimensions, but vault '${vaultId}' has ${dimensions}`);
    }
    const embedding = provider.requiresNormalization ? l2Normalize(vector) : vector;
    return { embedding, modelKey, dimensions };
  }

  async resolveCollectionInfo(vaultId: string, collectionKey: string): Promise<CollectionModelInfo> {
    const cacheKey = `${vaultId}:${collectionKey}`;
    const cached = this.#collectionInfoCache.get(cacheKey);
    // An entry 59,999 ms old is still used; at 60,000 ms it is read again.
    if (cached && Date.now() - cached.cachedAt < COLLECTION_CACHE_TTL_MS) return cached.info;
    // The semantic database is asked only where LanceDB is not the store. A collection missing
    // from LanceDB throws in the first call and does not fall through to the second.
    const info =
      (await this.#resolveVectorCollectionInfo(vaultId, collectionKey)) ??
      (await this.#readSemanticCollectionInfo(vaultId, collectionKey));
    this.#collectionInfoCache.set(cacheKey, { info, cachedAt: Date.now() });
    return info;
  }

  /** Gives nothing where LanceDB is not the vector store. */
  async #resolveVectorCollectionInfo(
    vaultId: string,
    collectionKey: string,
  ): Promise<CollectionModelInfo | undefined> {
    const { vectorInfra, workerPool, connectionManager } = this.#services;
    if (!vectorInfra || vectorInfra.provider.name === "sqlite-vec") return undefined;
    if (!workerPool) {
      throw new Error("QueryEmbeddingService requires a worker pool to read LanceDB collection info");
    }
    vectorInfra.assertAvailable();
    const collectionName = vectorInfra.collectionManager.resolve(vaultId, collectionTypeOf(collectionKey));
    // Partial makes the metadata optional for the type checker, which is why it is checked before
    // use below.
    const read = (): Promise<Partial<VectorCollectionInfo> | undefined> =>
      getVectorCollectionViaWorker({ workerPool, connectionManager }, vaultId, collectionName);
    let collection = await read();
    if (!collection) {
      await this.#tryBackfillVectorCollection(vectorInfra, vaultId, collectionKey, collectionName);
      // The attempt reports nothing back and keeps its errors to itself, so only a second read
      // tells whether there is a collection now.
      collection = await read();
    }
    if (!collection) {
      throw new NothingEmbeddedError(`No vector collection '${collectionName}' found for vault '${vaultId}'`);
    }
    const { metadata } = collection;
    if (!metadata) {
      throw new Error(`No metadata found for vector collection '${collectionName}' in vault '${vaultId}'`);
    }
    return {
      model_key: readStoredModelKey(metadata.embeddingModel),
      embedding_dim: metadata.embeddingDimension,
    };
  }

  /** Once for each collection in the life of the process, whatever comes of it. */
  async #tryBackfillVectorCollection(
    vectorInfra: SearchedVectorStore,
    vaultId: string,
    collectionKey: string,
    collectionName: string,
  ): Promise<void> {
    const attempt = `${vaultId}:${collectionKey}`;
    if (this.#backfillAttemptedCollections.has(attempt)) return;
    // Marked before the work begins, so that a second search arriving during the copying does not
    // start it again.
    this.#backfillAttemptedCollections.add(attempt);
    const { connectionManager } = this.#services;
    try {
      const options = { vaultId, collectionKey, connectionManager, vectorInfra };
      const { recordsBackfilled, failedRecords, skippedReason, durationMs } =
        await backfillLanceDbFromSemanticDb(options);
      this.#logger.info("LanceDB semantic backfill attempted for missing collection", {
        vaultId,
        collectionName,
        recordsBackfilled,
        failedRecords,
        skippedReason,
        durationMs,
      });
    } catch (error) {
      // Only logged: the caller then finds the collection still missing and throws the error that
      // fits a search.
      this.#logger.warn("LanceDB semantic backfill failed for missing collection", {
        vaultId,
        collectionName,
        error: messageOf(error),
      });
    }
  }

  async #readSemanticCollectionInfo(vaultId: string, collectionKey: string): Promise<CollectionModelInfo> {
    // Comes before the read, so that the queries meet the current schema.
    await this.#ensureMigrated(vaultId);
    const path = this.#resolveSemanticDbPath(vaultId);
    const collection = withReason(`Failed to read semantic DB for vault '${vaultId}'`, () => {
      const database = openSemanticDb(path);
      // The database is opened for this one read and closed even when the read throws. The cache
      // keeps this from happening at each search.
      try {
        return findSearchedCollection(new QueryConnection(database), collectionKey);
      } finally {
        database.close();
      }
    });
    if (!collection) {
      throw new NothingEmbeddedError(
        `No collection '${collectionKey}' found in semantic DB for vault '${vaultId}'`,
      );
    }
    return { model_key: readStoredModelKey(collection.model_key), embedding_dim: collection.embedding_dim };
  }

  #resolveSemanticDbPath(vaultId: string): string {
    return withReason(`Cannot resolve semantic DB for vault '${vaultId}'`, () =>
      this.#services.connectionManager.getDatabasePath(vaultDatabaseNames(vaultId).semantic),
    );
  }

  async #ensureMigrated(vaultId: string): Promise<void> {
    const { migrationManager } = this.#services;
    // Without a migration manager the database is read as it is.
    if (!migrationManager || this.#migratedVaults.has(vaultId)) return;
    const database = vaultDatabaseNames(vaultId).semantic;
    const { success, error } = await migrationManager.migrate(database, "semantic");
    if (!success) {
      throw new Error(`Semantic DB migration failed for vault '${vaultId}': ${error ?? "unknown"}`);
    }
    // Reached only after success, so a failed migration is tried again at the next search.
    this.#migratedVaults.add(vaultId);
  }

  /** Keeps the last provider for as long as it would be built the same again. */
  async #getOrCreateProvider(
    { provider: name, model }: EmbeddingModelKey,
    apiKey: string | undefined,
    dimensions: number,
  ): Promise<EmbeddingProvider> {
    // Asked at each search, so that another choice of file is noticed even while a provider is
    // kept.
    const modelPath = name === "local-llama" ? await this.#requireModelPath(model) : undefined;
    // Holds all that the provider depends on except the worker pool, which stays the same for the
    // life of the service. As a JSON array the parts can't run into each other, and a missing one
    // is written as null: ["openai","small","first key",768,null].
    const basis = JSON.stringify([name, model, apiKey, dimensions, modelPath]);
    // On the first call there is no basis to compare, so a provider is built. Later a corrected
    // key or another dimension replaces it.
    if (this.#cachedProvider?.basis !== basis) {
      const { workerPool } = this.#services;
      const provider = createEmbeddingProvider(name, { apiKey, model, dimensions, modelPath, workerPool });
      this.#cachedProvider = { basis, provider };
    }
    return this.#cachedProvider.provider;
  }

  /** The user may have chosen another file, with which the vault is not embedded yet. */
  async #requireModelPath(model: string): Promise<string> {
    const modelPath = await this.#services.resolveLocalLlamaModelPath?.();
    // The model key holds only the file's name: "tiny.gguf" fits in whatever folder it lies, while
    // "next.gguf" is refused although it may be a working model.
    if (modelPath && basename(modelPath) === model) return modelPath;
    throw new Error(`LOCAL_LLAMA_NO_MODEL: model path not configured for vault using 'local-llama:${model}'`);
  }
}

/**
 * A collection that names no model and holds nothing yet counts as missing: the user may not have chosen a service, and
 * none must learn what is searched for.
 */
function findSearchedCollection(
  database: QueryConnection,
  collectionKey: string,
): SemanticCollection | undefined {
  const collection = findSemanticCollection(database, collectionKey);
  // A collection that names its model is returned even when it is empty; only a placeholder has to
  // prove that it holds something.
  if (!collection || !isPlaceholderModelKey(collection.model_key)) return collection;
  // One finished item is enough. Items in another state don't count, since they don't show that a
  // model has embedded the vault.
  const item = database.get(
    "SELECT 1 FROM semantic_items WHERE collection_key = ? AND embedding_state = 'ready' LIMIT 1",
    collectionKey,
  );
  return item && collection;
}

/**
 * Puts the failed step in front of the message and keeps the first error as its cause. The work
 * must be synchronous: the rejection of a returned promise would get past this catch.
 */
function withReason<Result>(failure: string, work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    throw new Error(`${failure}: ${messageOf(error)}`, { cause: error });
  }
}
