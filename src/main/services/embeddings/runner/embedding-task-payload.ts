import type { SemanticTextRecord } from "../../vectors/workers/semantic-vector-record.ts";
import type { VectorStoreTarget } from "../../vectors/workers/vector-store-target.ts";
import type { EmbeddingProviderName } from "../providers/embedding-provider.ts";

/** What a task of a job does, as JSON in the job's database. It names the service, but never holds its key. */
export interface EmbeddingTaskPayload {
  readonly records: readonly SemanticTextRecord[];
  /** Blocks whose vectors go. */
  readonly deleteGuids?: readonly string[];
  /** Takes out whatever the vector store holds of the datastore. */
  readonly clearDatastore?: true;
  /** With the vault's block database, the vectors go of all blocks that it doesn't have any more. */
  readonly vaultDbPath?: string;
  readonly provider: EmbeddingProviderName;
  readonly modelKey: string;
  readonly modelPath?: string | undefined;
  readonly consumerName: string;
  readonly model: string;
  readonly dimensions: number;
  readonly batchSize: number;
  readonly semanticDbPath: string;
  readonly vectorStore?: VectorStoreTarget | undefined;
}
