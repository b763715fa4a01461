import type { SerializedServiceError } from "../../core/errors/recovery/rehydrate-service-error.ts";
import type { CooperativeCancelSignal } from "../../core/workers/cooperative-cancel-signal.ts";
import type {
  VectorCollectionInfo,
  VectorOptimizeOptions,
  VectorOptimizeStats,
} from "../vectors/vector-collection.ts";
import type { VectorQueryResult } from "../vectors/vector-record.ts";
import type { SemanticTextRecord } from "../vectors/workers/semantic-vector-record.ts";
import type { VectorStoreTarget } from "../vectors/workers/vector-store-target.ts";

interface EmbedTaskBase {
  /** Which service embeds the records. Without records nothing is embedded, but a task always names one. */
  readonly provider: string;
  readonly model: string;
  readonly dimensions: number;
  /** Added by the pool: its worker stops by itself. */
  readonly cancelSignal?: CooperativeCancelSignal;
}

/** Embeds texts and takes removed blocks out of the vault's vector store. */
export interface EmbedRecordsTask extends EmbedTaskBase {
  readonly records: readonly SemanticTextRecord[];
  /** Blocks whose vectors go. */
  readonly deleteGuids?: readonly string[] | undefined;
  /** With the vault's block database, the vectors go of all blocks that it doesn't have any more. */
  readonly vaultDbPath?: string | undefined;
  /** Needed with records only. */
  readonly apiKey?: string | undefined;
  /** So many texts are sent at most, in one request. Then the key is known to be accepted. */
  readonly textLimit?: number | undefined;
  /** Records per batch. */
  readonly batchSize?: number | undefined;
  /** "provider:model" of the vault's collection. */
  readonly modelKey?: string | undefined;
  /** Needed unless the vectors are in LanceDB. */
  readonly semanticDbPath?: string | undefined;
  readonly vectorStore?: VectorStoreTarget | undefined;
}

/** What a worker of the "embed" pool can be asked to do with a LanceDB collection besides embedding texts. */
export type CollectionTask =
  | { readonly deleteGuids: readonly string[] }
  | { readonly deleteDatastoreId: string }
  | { readonly listDatastoreIds: true }
  | { readonly countByDatastore: true }
  | { readonly readCollection: true }
  | { readonly dropCollection: true }
  /** Also from the vault's semantic database. */
  | { readonly forgetTextsIn: string }
  | {
      readonly queryEmbedding: readonly number[];
      readonly queryNResults: number;
      readonly queryWhere?: Readonly<Record<string, unknown>> | undefined;
      readonly queryDatastoreIds?: readonly string[] | undefined;
      readonly queryIncludeVector?: boolean | undefined;
    }
  | {
      readonly optimizeCollection: true;
      readonly optimizeCleanupOlderThanMs?: VectorOptimizeOptions["cleanupOlderThanMs"];
      readonly optimizeDeleteUnverified?: VectorOptimizeOptions["deleteUnverified"];
    };

export type CollectionTaskData = EmbedTaskBase &
  CollectionTask & { readonly records: readonly never[]; readonly vectorStore: VectorStoreTarget };

export type EmbedTaskData = EmbedRecordsTask | CollectionTaskData;

/** An operation on a collection that failed lacks its fields. */
export interface EmbedTaskResult {
  /** Vectors written. */
  readonly embedded?: number;
  readonly deleted?: number;
  /** Records not written. */
  readonly failed?: number;
  /** Texts that went to the service. Several records may have the same. */
  readonly sent?: number;
  /** Texts that are still to be embedded, as there was a limit. */
  readonly unsent?: number;
  /** Google takes no more texts for now. */
  readonly refusal?: { readonly retryAfterMs?: number | undefined };
  readonly durationMs?: number;
  /** Why the task ended early. The counts then say nothing. */
  readonly serializedError?: SerializedServiceError;
  readonly queryOk?: true;
  readonly queryResults?: readonly VectorQueryResult[];
  /** Null when there is no such collection. */
  readonly collection?: VectorCollectionInfo | null;
  /** False when there was no such collection. */
  readonly collectionDropped?: boolean;
  /** False when some are still to be taken out. */
  readonly textsForgotten?: boolean;
  /** False for older collections, whose vectors don't name their datastore. */
  readonly datastorePredicateSupported?: boolean;
  readonly datastoreEnumerationSupported?: boolean;
  readonly datastoreIds?: readonly string[];
  /** Null for older collections. */
  readonly vectorCounts?: ReadonlyMap<string, number> | null;
  readonly optimizeOk?: true;
  readonly optimizeStats?: VectorOptimizeStats;
}
