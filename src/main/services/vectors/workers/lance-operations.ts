import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { hasDirection } from "../has-direction.ts";
import { LanceDBProvider } from "../lancedb/lance-db-provider.ts";
import { hashOfStored, shortContentHash } from "../semantic/short-content-hash.ts";
import type {
  VectorCollectionInfo,
  VectorOptimizeOptions,
  VectorOptimizeStats,
} from "../vector-collection.ts";
import type { VectorQueryParams, VectorQueryResult, VectorRecord } from "../vector-record.ts";
import type {
  EmbeddedText,
  SemanticTextRecord,
  SemanticVectorRecord,
  VectorWriteCounts,
} from "./semantic-vector-record.ts";
import type { VectorStoreTarget } from "./vector-store-target.ts";

/** Which collection of which folder an operation is about. */
export interface LanceCollection extends Pick<VectorStoreTarget, "rootPath" | "collectionName"> {
  readonly logger?: NamedLogger;
}

type LanceRecords<Kind> = LanceCollection &
  Pick<VectorStoreTarget, "vaultId" | "datastoreId"> & {
    readonly records: readonly Kind[];
    readonly modelKey?: string | undefined;
  };
type LanceUpsert = LanceRecords<SemanticVectorRecord>;

/** Records whose vector can't be compared with the others, or is of another length, count as failed. */
export async function lanceUpsertRecords(upsert: LanceUpsert): Promise<VectorWriteCounts> {
  const { collectionName, vaultId, records, modelKey } = upsert;
  const embeddingDimension = records.find(({ embedding }) => hasDirection(embedding))?.embedding.length;
  if (embeddingDimension === undefined) return { upsertedCount: 0, failedCount: records.length };
  const complete = records.filter(
    ({ embedding }) => embedding.length === embeddingDimension && hasDirection(embedding),
  );
  await withProvider(upsert, async (provider) => {
    const metadata = {
      vaultId,
      collectionType: "blocks",
      embeddingModel: modelKey ?? "unknown",
      embeddingDimension,
      createdAt: Date.now(),
      schemaVersion: 2,
    };
    await provider.ensureCollection(collectionName, {
      metadata,
      configuration: { hnsw: { space: "cosine" } },
    });
    await provider.upsert(
      collectionName,
      complete.map((record) => toVectorRecord(record, upsert)),
    );
  });
  return { upsertedCount: complete.length, failedCount: records.length - complete.length };
}

/** Answers how many vectors went. Other datastores may have blocks of the same names. */
export async function lanceDeleteByBlockIds(
  collection: LanceCollection &
    Pick<VectorStoreTarget, "datastoreId"> & { readonly blockIds: readonly string[] },
): Promise<number> {
  const { collectionName, blockIds, datastoreId } = collection;
  if (blockIds.length === 0) return 0;
  return withProvider(collection, (provider) =>
    provider.deleteByBlockIds(collectionName, blockIds, datastoreId),
  );
}

/** Those whose text has no vector of this model yet. */
export async function lanceFindOutdated({
  records,
  modelKey,
  ...collection
}: LanceRecords<SemanticTextRecord>): Promise<readonly SemanticTextRecord[]> {
  const { collectionName, datastoreId } = collection;
  return withProvider(collection, async (provider) => {
    const stored = await provider.readTexts(
      collectionName,
      records.map(({ itemGuid }) => itemGuid),
      datastoreId,
    );
    if (stored.length === 0) return records;
    if ((await provider.getCollection(collectionName))?.metadata.embeddingModel !== modelKey) return records;
    const current = new Map(stored.map(({ id, document }) => [id, hashOfStored(document)]));
    return records.filter(
      ({ itemGuid, contentText }) => current.get(itemGuid) !== shortContentHash(contentText),
    );
  });
}

/** What this model has embedded of the datastore under these ids. */
export async function lanceFindEmbedded({
  itemGuids,
  modelKey,
  ...collection
}: LanceCollection &
  Pick<VectorStoreTarget, "datastoreId"> & {
    readonly itemGuids: readonly string[];
    readonly modelKey?: string | undefined;
  }): Promise<ReadonlyMap<string, EmbeddedText>> {
  const { collectionName, datastoreId } = collection;
  return withProvider(collection, async (provider) => {
    const model = (await provider.getCollection(collectionName))?.metadata.embeddingModel;
    if (model !== modelKey) return new Map();
    const options = { includeVector: true };
    const stored = await provider.readTexts(collectionName, itemGuids, datastoreId, options);
    return new Map(
      stored.map(({ id, document, vector = [] }) => [
        id,
        { contentHash: hashOfStored(document), embedding: vector },
      ]),
    );
  });
}

/** Removes the vectors of those blocks of a datastore that are found missing. Answers how many went. */
export function lanceDeleteMissing(
  collection: LanceCollection & {
    readonly datastoreId: string;
    readonly findMissing: (blockIds: readonly string[]) => readonly string[];
  },
): Promise<number> {
  const { collectionName, datastoreId, findMissing } = collection;
  return withProvider(collection, async (provider) => {
    const missing = await provider.pickBlockIds(collectionName, datastoreId, findMissing);
    return missing.length > 0 ? provider.deleteByBlockIds(collectionName, missing, datastoreId) : 0;
  });
}

/** Answers how many vectors went, or null where vectors don't name their datastore. */
export function lanceDeleteByDatastoreId(
  collection: LanceCollection & { readonly targetDatastoreId: string },
): Promise<number | null> {
  return withProvider(collection, (provider) =>
    provider.deleteByDatastoreId(collection.collectionName, collection.targetDatastoreId),
  );
}

/** Null where vectors don't name their datastore. */
export function lanceListDatastoreIds(collection: LanceCollection): Promise<string[] | null> {
  return withProvider(collection, (provider) => provider.listDatastoreIds(collection.collectionName));
}

/** Null where vectors don't name their datastore. */
export function lanceCountByDatastore(
  collection: LanceCollection,
): Promise<ReadonlyMap<string, number> | null> {
  return withProvider(collection, (provider) => provider.countByDatastore(collection.collectionName));
}

export function lanceGetCollection(collection: LanceCollection): Promise<VectorCollectionInfo | null> {
  return withProvider(collection, (provider) => provider.getCollection(collection.collectionName));
}

/** Answers whether there was such a collection. */
export function lanceDeleteCollection(collection: LanceCollection): Promise<boolean> {
  return withProvider(collection, async (provider) => {
    const existed = (await provider.getCollection(collection.collectionName)) !== null;
    await provider.deleteCollection(collection.collectionName);
    return existed;
  });
}

export function lanceQuery(
  collection: LanceCollection & Omit<VectorQueryParams, "vaultId">,
): Promise<VectorQueryResult[]> {
  const { collectionName, embedding, nResults, where, datastoreIds, includeVector } = collection;
  return withProvider(collection, (provider) =>
    provider.query(collectionName, {
      vaultId: "",
      embedding,
      nResults,
      ...(where && { where }),
      ...(datastoreIds && { datastoreIds }),
      ...(includeVector !== undefined && { includeVector }),
    }),
  );
}

export function lanceOptimize(
  collection: LanceCollection & VectorOptimizeOptions,
): Promise<VectorOptimizeStats | null> {
  return withProvider(collection, (provider) => provider.optimize(collection.collectionName, collection));
}

/** Answers whether no text is left in the collection. */
export function lanceForgetTexts(
  collection: LanceCollection & { readonly signal: AbortSignal },
): Promise<boolean> {
  return withProvider(collection, (provider) =>
    provider.forgetTexts(collection.collectionName, collection.signal),
  );
}

function toVectorRecord(
  { itemGuid, canonicalGuid, contentText, embedding }: SemanticVectorRecord,
  { vaultId, datastoreId }: LanceUpsert,
): VectorRecord {
  return {
    id: itemGuid,
    embedding,
    metadata: { blockId: canonicalGuid, vaultId, ...(datastoreId && { datastoreId }) },
    ...(contentText !== null && { document: shortContentHash(contentText) }),
  };
}

/** No native state outlives the operation. */
async function withProvider<Result>(
  { rootPath, logger }: LanceCollection,
  work: (provider: LanceDBProvider) => Promise<Result>,
): Promise<Result> {
  const provider = new LanceDBProvider({ rootPath, ...(logger && { logger }) });
  try {
    await provider.connect();
    return await work(provider);
  } finally {
    await provider.disconnect();
  }
}
