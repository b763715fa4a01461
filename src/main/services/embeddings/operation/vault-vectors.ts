import { existsSync } from "node:fs";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { WorkerPayloadFactory } from "../../../core/workers/worker-payload-factory.ts";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import type { ConnectionManager } from "../../../database/connection/connection-manager.ts";
import { stripVaultPrefix, toVaultId, vaultDatabaseNames } from "../../../database/vault-names.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { resolveLanceDbRootPath } from "../../vectors/resolve-lance-db-root-path.ts";
import type { VectorCollectionInfo } from "../../vectors/vector-collection.ts";
import type { VectorInfrastructure } from "../../vectors/vector-infrastructure.ts";
import type { VectorStoreTarget } from "../../vectors/workers/vector-store-target.ts";
import type { EmbedRecordsTask, EmbedTaskResult } from "../embed-task.ts";
import {
  backfillLanceDbFromSemanticDb,
  DEFAULT_COLLECTION_KEY,
} from "../query/backfill-lance-db-from-semantic-db.ts";
import { readStoredModelKey } from "../query/embedding-model-key.ts";
import {
  activeContextSnapshotForWorker,
  countVectorsViaWorker,
  getVectorCollectionViaWorker,
} from "../query/lance-db-worker-tasks.ts";
import { peekCollectionState } from "../switch/peek-collection-state.ts";
import { readLastSwitchTime } from "../switch/read-last-switch-time.ts";

export interface VaultVectorsParts {
  readonly workerPool: WorkerPoolSubsystem;
  readonly connectionManager: ConnectionManager;
  readonly vectorInfra: VectorInfrastructure;
}

/** Where the vectors of vaults lie, and which model has made them. */
export class VaultVectors {
  readonly #parts: VaultVectorsParts;
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.features.embedding-model");
  /** Of vaults that have vectors: only a change of the model changes it. */
  readonly #modelKeys = new Map<string, string>();

  constructor(parts: VaultVectorsParts) {
    this.#parts = parts;
  }

  semanticDbPath(vaultId: string): string {
    return this.#parts.connectionManager.getDatabasePath(vaultDatabaseNames(vaultId).semantic);
  }

  /** For the vectors of one datastore. Nothing where they lie in the semantic database. */
  targetFor(vaultId: string, datastoreGuid: string): VectorStoreTarget | undefined {
    if (!this.#isLanceDb) return undefined;
    return {
      provider: "lancedb",
      rootPath: resolveLanceDbRootPath(this.#parts.connectionManager, vaultId),
      collectionName: this.#collectionNameOf(vaultId),
      vaultId: stripVaultPrefix(vaultId).toLowerCase(),
      datastoreId: datastoreGuid,
    };
  }

  /** Nothing for a vault without vectors: any model will do. */
  async findModelKey(vaultId: string): Promise<string | undefined> {
    const id = toVaultId(vaultId);
    const modelKey = this.#modelKeys.get(id) ?? (await this.#readModelKey(id));
    if (modelKey) this.#modelKeys.set(id, modelKey);
    return modelKey;
  }

  /** Since when the vault has kept its vectors. Earlier jobs have embedded nothing that is still there. */
  async findVectorsSince(vaultId: string): Promise<number> {
    const modelKey = await this.findModelKey(vaultId);
    return modelKey ? readLastSwitchTime(this.semanticDbPath(vaultId)) : Date.now();
  }

  /** Null where vectors don't tell whose they are: in the semantic database, and in collections of older versions. */
  async countByDatastore(vaultId: string): Promise<ReadonlyMap<string, number> | null> {
    if (!this.#isLanceDb) return null;
    return countVectorsViaWorker(this.#parts, vaultId, this.#collectionNameOf(vaultId));
  }

  forgetModelKey(vaultId: string): void {
    this.#modelKeys.delete(toVaultId(vaultId));
  }

  /** Searches copy the vectors of the semantic database only as long as there are no others. */
  async keepSemanticVectors(vaultId: string): Promise<void> {
    if (!this.#isLanceDb || !existsSync(this.semanticDbPath(vaultId))) return;
    const { connectionManager, vectorInfra } = this.#parts;
    try {
      if (await this.#findCollection(vaultId)) return;
      await backfillLanceDbFromSemanticDb({ vaultId, connectionManager, vectorInfra });
    } catch (error) {
      const details = { vaultId, error: messageOf(error) };
      this.#logger.warn("The vectors of the semantic database could not be taken over", details);
    }
  }

  async dropCollection(vaultId: string): Promise<void> {
    const { vectorInfra, workerPool } = this.#parts;
    if (this.#isLanceDb) {
      await vectorInfra.dropCollection(workerPool, vaultId, this.#collectionNameOf(vaultId));
    }
  }

  /** Removes the vectors of all that a datastore has no more, whatever its jobs have to wait for. */
  async deleteMissing(vaultId: string, datastoreGuid: string): Promise<void> {
    const { workerPool, connectionManager } = this.#parts;
    const task: EmbedRecordsTask = {
      records: [],
      provider: "openai",
      model: "",
      dimensions: 0,
      vaultDbPath: connectionManager.getDatabasePath(vaultDatabaseNames(vaultId).blocks),
      semanticDbPath: this.semanticDbPath(vaultId),
      vectorStore: this.targetFor(vaultId, datastoreGuid),
    };
    const context = await activeContextSnapshotForWorker();
    const payload = WorkerPayloadFactory.createWithContext("embed", task, context);
    const { result, error } = await workerPool.runTask<EmbedTaskResult>(payload);
    if (result?.deleted === undefined) {
      const reason = error?.message ?? result?.serializedError?.message;
      throw new Error(`Vectors of deleted texts could not be removed: ${reason}`);
    }
  }

  get #isLanceDb(): boolean {
    return this.#parts.vectorInfra.provider.name === "lancedb";
  }

  #collectionNameOf(vaultId: string): string {
    return this.#parts.vectorInfra.collectionManager.resolve(vaultId, "blocks");
  }

  /** Of the embedded vector database. */
  async #findCollection(vaultId: string): Promise<VectorCollectionInfo | undefined> {
    if (!existsSync(resolveLanceDbRootPath(this.#parts.connectionManager, vaultId))) return undefined;
    return getVectorCollectionViaWorker(this.#parts, vaultId, this.#collectionNameOf(vaultId));
  }

  /** Vectors of the semantic database count in any case: searches copy them when there are no others. */
  async #readModelKey(vaultId: string): Promise<string | undefined> {
    const collection = this.#isLanceDb ? await this.#findCollection(vaultId) : undefined;
    if (collection && collection.count > 0) return readStoredModelKey(collection.metadata.embeddingModel);
    const path = this.semanticDbPath(vaultId);
    if (!existsSync(path)) return undefined;
    const state = peekCollectionState(path, DEFAULT_COLLECTION_KEY, this.#logger);
    if (!state) return undefined;
    // The database refuses other models as soon as it names one.
    const isTaken = state.hasReadyRows || (!this.#isLanceDb && state.modelKey?.includes(":") === true);
    return isTaken ? readStoredModelKey(state.modelKey) : undefined;
  }
}
