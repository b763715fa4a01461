import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type {
  VectorCollectionInfo,
  VectorCollectionOptions,
  VectorOptimizeOptions,
  VectorOptimizeStats,
} from "../vector-collection.ts";
import { VectorProviderBase } from "../vector-provider-base.ts";
import {
  DEFAULT_DISTANCE_METRIC,
  type VectorDistanceMetric,
  type VectorQueryParams,
  type VectorQueryResult,
  type VectorRecord,
} from "../vector-record.ts";
import { REGISTER_TABLE } from "./collection-register.ts";
import { readShape } from "./collection-rows.ts";
import { LanceCollection, type StoredText } from "./lance-collection.ts";
import { LanceFolder } from "./lance-folder.ts";
import { loadLance } from "./lance-library.ts";
import { matchValues } from "./match-values.ts";
import { searchTable } from "./search-table.ts";

export type LanceDBProviderOptions = { readonly logger?: NamedLogger } & (
  | {
      /** The folder of every collection. */
      readonly rootPath: string;
    }
  | { readonly rootPathForCollection: (collectionName: string) => string }
);

/** Keeps vectors in an embedded vector database, which is loaded with the first use. */
export class LanceDBProvider extends VectorProviderBase {
  readonly name = "lancedb";
  readonly providerType = "local";
  /** Where a collection is kept. */
  readonly rootPathForCollection: (collectionName: string) => string;
  readonly #logger: NamedLogger;
  readonly #folders = new Map<string, LanceFolder>();
  readonly #metrics = new Map<string, VectorDistanceMetric>();

  constructor(options: LanceDBProviderOptions) {
    super();
    this.#logger = options.logger ?? OTelLoggerFactory.getLogger("kestrune.api.vector.lancedb-provider");
    if ("rootPath" in options) {
      this.rootPathForCollection = () => options.rootPath;
      this.#openFolder(options.rootPath);
    } else this.rootPathForCollection = options.rootPathForCollection;
  }

  override get maxBatchSize(): number {
    return 1_000;
  }

  async connect(): Promise<void> {}

  async disconnect(): Promise<void> {
    await Promise.all([...this.#folders.values()].map((folder) => folder.close()));
  }

  async ensureCollection(
    name: string,
    { metadata, configuration }: VectorCollectionOptions = {},
  ): Promise<void> {
    const metric = configuration?.hnsw?.space ?? DEFAULT_DISTANCE_METRIC;
    const { embeddingDimension, schemaVersion } = await this.#collection(name).ensure(metadata);
    this.#metrics.set(name, metric);
    this.#logger.info("Collection ensured", {
      collection: name,
      dimension: embeddingDimension,
      metric,
      schemaVersion,
    });
  }

  /** Of the folders that were used so far. */
  async listCollections(): Promise<VectorCollectionInfo[]> {
    const lists = [...this.#folders.values()].map(async (folder) => {
      const names = (await folder.listTables()).filter((name) => name !== REGISTER_TABLE);
      return Promise.all(names.map((name) => new LanceCollection(folder, name, this.#logger).describe()));
    });
    return (await Promise.all(lists)).flat().filter((collection) => collection !== null);
  }

  override getCollection(name: string): Promise<VectorCollectionInfo | null> {
    return this.#collection(name).describe();
  }

  async deleteCollection(name: string): Promise<void> {
    await this.#collection(name).drop();
    this.#metrics.delete(name);
  }

  override async deleteByBlockIds(
    name: string,
    blockIds: readonly string[],
    datastoreGuid?: string,
  ): Promise<number> {
    return this.#collection(name).deleteRows("blockId", blockIds, datastoreGuid);
  }

  override async deleteByDatastoreId(name: string, datastoreId: string): Promise<number | null> {
    const collection = this.#collection(name);
    const namesDatastores = await collection.namesDatastores();
    return namesDatastores ? collection.deleteRows("datastoreId", [datastoreId]) : null;
  }

  override async listDatastoreIds(name: string): Promise<string[] | null> {
    const counts = await this.countByDatastore(name);
    return counts && [...counts.keys()];
  }

  /** How many vectors each datastore has, or null where they don't name it. */
  countByDatastore(name: string): Promise<Map<string, number> | null> {
    return this.#collection(name).read<Map<string, number> | null>(new Map(), async (table) => {
      if (!(await readShape(table)).namesDatastores) return null;
      const counts = new Map<string, number>();
      for await (const batch of table.query().select(["datastoreId"])) {
        for (const id of batch.getChildAt(0) ?? []) if (id) counts.set(id, (counts.get(id) ?? 0) + 1);
      }
      return counts;
    });
  }

  /** The texts that the collection has of a datastore under some ids. */
  readTexts(
    name: string,
    ids: readonly string[],
    datastoreGuid: string | undefined,
    options?: { readonly includeVector?: boolean },
  ): Promise<StoredText[]> {
    return this.#collection(name).readTexts(ids, datastoreGuid, options);
  }

  /** Of which blocks of a datastore there are vectors, as far as `pick` takes them. Vectors of older collections don't tell. */
  pickBlockIds(
    name: string,
    datastoreGuid: string,
    pick: (blockIds: readonly string[]) => readonly string[],
  ): Promise<string[]> {
    return this.#collection(name).read<string[]>([], async (table) => {
      if (!(await readShape(table)).namesDatastores) return [];
      const picked: string[] = [];
      const ofDatastore = table.query().where(matchValues("datastoreId", [datastoreGuid]));
      for await (const batch of ofDatastore.select(["blockId"])) {
        picked.push(...pick([...(batch.getChildAt(0) ?? [])]));
      }
      return picked;
    });
  }

  /** Answers whether none is left of those that earlier versions have stored. */
  forgetTexts(name: string, signal: AbortSignal, measureFree?: (path: string) => number): Promise<boolean> {
    return this.#collection(name).forgetTexts(signal, measureFree);
  }

  override optimize(name: string, options: VectorOptimizeOptions = {}): Promise<VectorOptimizeStats> {
    return this.#collection(name).optimize(options);
  }

  protected async doHealthCheck(): Promise<{ ok: boolean; latencyMs: number }> {
    const start = performance.now();
    await loadLance();
    for (const folder of this.#folders.values()) await folder.listTables();
    return { ok: true, latencyMs: Math.round(performance.now() - start) };
  }

  protected async doUpsert(name: string, records: readonly VectorRecord[]): Promise<void> {
    await this.#collection(name).write(records);
    this.#logger.debug("Upsert complete", { collection: name, count: records.length });
  }

  protected async doDelete(name: string, ids: readonly string[]): Promise<void> {
    await this.#collection(name).deleteRows("id", ids);
  }

  protected async doQuery(name: string, params: VectorQueryParams): Promise<VectorQueryResult[]> {
    const metric = this.#metrics.get(name) ?? DEFAULT_DISTANCE_METRIC;
    const toScore = (distance: number) => this.normalizeScore(distance, metric, true);
    const hits = await this.#collection(name).read([], (table) =>
      searchTable(table, metric, params, toScore),
    );
    const { nResults } = params;
    this.#logger.debug("Query complete", { collection: name, results: hits.length, nResults });
    return hits;
  }

  #collection(name: string): LanceCollection {
    const rootPath = this.rootPathForCollection(name);
    const folder = this.#folders.get(rootPath) ?? this.#openFolder(rootPath);
    return new LanceCollection(folder, name, this.#logger);
  }

  #openFolder(rootPath: string): LanceFolder {
    const folder = new LanceFolder(rootPath);
    this.#folders.set(rootPath, folder);
    return folder;
  }
}
