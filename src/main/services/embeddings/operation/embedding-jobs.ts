import { existsSync } from "node:fs";
import type { ConnectionManager } from "../../../database/connection/connection-manager.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { OPEN_TO_AI } from "../../../database/vault/schema/open-to-ai.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import type { AugmentationJob } from "../../augmentation/jobs/augmentation-job.ts";
import type {
  AugmentationHost,
  JobSourceConfig,
} from "../../augmentation/operations/augmentation-operation.ts";
import type { EmbeddingJobConfig } from "../runner/embedding-job-config.ts";
import { selectSendableTexts } from "./derived-texts.ts";
import {
  type ChosenEmbeddingModel,
  type EmbeddingModelChoice,
  isCloudModel,
} from "./embedding-model-choice.ts";
import type { LeftOutDatastores } from "./left-out-datastores.ts";
import type { VaultVectors } from "./vault-vectors.ts";

export interface EmbeddingOrder {
  readonly vaultId: string;
  /** Without one, only the vectors go of what was removed or changed. */
  readonly model?: ChosenEmbeddingModel;
  /** Whether nothing of the datastore is left to embed afterwards. */
  readonly isWhole: boolean;
  readonly source: JobSourceConfig & { readonly datastoreGuid: string } & Pick<
      EmbeddingJobConfig,
      "tempDbPath" | "wholeDatastore"
    >;
  readonly datasourceName?: string;
}

/** What the record of a job says, so that it can be told later which texts were embedded with which model. */
export interface EmbeddingJobRecord {
  readonly modelKey: string;
  readonly isWhole: boolean;
  /** Whether its texts have vectors of their own where another datastore has blocks of the same names. */
  readonly isByDatastore?: true;
}

export interface EmbeddingJobsParts {
  readonly host: Pick<AugmentationHost, "createAndRunJob">;
  readonly choice: EmbeddingModelChoice;
  readonly leftOut: Pick<LeftOutDatastores, "list">;
  readonly vectors: VaultVectors;
  readonly connectionManager: Pick<ConnectionManager, "getConnection" | "getDatabasePath">;
  readonly getUserId: () => string | null;
}

/** Every job names a model, also one that only removes vectors. */
export const NO_MODEL: ChosenEmbeddingModel = {
  provider: "openai",
  model: "none",
  modelKey: "openai:none",
  batchSize: 1,
};

export const EMBEDDING_CONSUMER = "embedding";

/** Has jobs created that embed what an import has changed, or a whole datastore. */
export class EmbeddingJobs {
  readonly #parts: EmbeddingJobsParts;

  constructor(parts: EmbeddingJobsParts) {
    this.#parts = parts;
  }

  /** Null when no job could be made. Fails where the datastore has one already, or the import is gone. */
  async create({
    vaultId,
    isWhole,
    source,
    datasourceName,
    ...order
  }: EmbeddingOrder): Promise<string | null> {
    const { host, choice, vectors, connectionManager, getUserId } = this.#parts;
    const { model = NO_MODEL } = order;
    const { provider, modelKey, modelPath, batchSize } = model;
    const { datastoreGuid } = source;
    await vectors.keepSemanticVectors(vaultId);
    const vectorStore = vectors.targetFor(vaultId, datastoreGuid);
    const config: EmbeddingJobConfig & JobSourceConfig = {
      ...source,
      provider,
      modelKey,
      modelPath,
      consumerName: EMBEDDING_CONSUMER,
      defaults: { model: model.model, dimensions: await choice.measure(model), batchSize },
      semanticDbPath: vectors.semanticDbPath(vaultId),
      vectorStore,
      vaultDbPath: connectionManager.getDatabasePath(vaultDatabaseNames(vaultId).blocks),
      deleteGuids: [],
      datasourceName: this.#findDatasource(vaultId, datastoreGuid) ?? datasourceName ?? "",
      onlyRemovals: model === NO_MODEL,
    };
    const record: EmbeddingJobRecord = { modelKey, isWhole, ...(vectorStore && { isByDatastore: true }) };
    // To load a model takes a while, in which the user may have deleted the datastore.
    if (source.tempDbPath && !existsSync(source.tempDbPath)) throw new Error("What was imported is gone");
    // Jobs of the application itself would not go on after a restart.
    const actor = { actorType: "user", actorId: getUserId() ?? "unknown", vaultId };
    return host.createAndRunJob("embedding", config, JSON.stringify(actor), JSON.stringify(record));
  }

  /** Not what the user has left out. What they keep away from the AI is not sent to services on the internet. */
  async mayEmbed(model: ChosenEmbeddingModel, vaultId: string, datastoreGuid: string): Promise<boolean> {
    if ((await this.#parts.leftOut.list()).has(datastoreGuid)) return false;
    if (!isCloudModel(model)) return true;
    const sql = `SELECT 1 FROM datastore JOIN datasource ON datasource._id = datastore.datasource
      WHERE datastore.guid = ? AND ${OPEN_TO_AI}`;
    return this.#connect(vaultId).get(sql, datastoreGuid) !== undefined;
  }

  /** Those of a datastore's texts that services on the internet may still read. */
  selectSendable<Text extends { readonly canonicalGuid: string }>(
    { vaultId, datastoreGuid }: Pick<AugmentationJob, "vaultId" | "datastoreGuid">,
    texts: readonly Text[],
  ): readonly Text[] {
    return selectSendableTexts(this.#connect(vaultId), datastoreGuid, texts);
  }

  /** When a datastore goes back to an earlier state, nobody tells where it came from. */
  #findDatasource(vaultId: string, datastoreGuid: string): string | undefined {
    const sql = `SELECT datasource.name FROM datastore
      JOIN datasource ON datasource._id = datastore.datasource WHERE datastore.guid = ?`;
    return this.#connect(vaultId).get<{ name: string }>(sql, datastoreGuid)?.name;
  }

  #connect(vaultId: string): QueryConnection {
    return this.#parts.connectionManager.getConnection(vaultDatabaseNames(vaultId).blocks);
  }
}
