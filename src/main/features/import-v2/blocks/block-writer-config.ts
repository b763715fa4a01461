import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import type { RegionScope } from "../framework/region-scope.ts";
import type { TempDatabase } from "../framework/temp-database.ts";

/** A block that the vault holds already, and that others may hang on. */
export interface ExistingMapping {
  readonly sourceUid: string;
  readonly rowId: number;
  /** Null for a root. */
  readonly rootId: number | null;
}

export interface BlockWriterConfig {
  readonly dbClient: WorkerDbClient;
  readonly datastoreId: number;
  /** Where changes are journaled, so that they can be undone later. Nothing is journaled without it. */
  readonly tempDb?: TempDatabase;
  /**
   * "atomic", unless stated otherwise: all or nothing. "per-batch" lets others write to the vault between batches;
   * it can only add blocks.
   */
  readonly transactionMode?: "atomic" | "per-batch";
  /** Pages of a level with fewer blocks than this are written together, unless their texts are large. */
  readonly batchSize: number;
  /** The parents that changed blocks name. Without it, every block of the datastore is looked up beforehand. */
  readonly existingMappings?: Iterable<readonly ExistingMapping[]>;
  readonly regionScope?: RegionScope;
  /** Called when an "atomic" write only has to be committed. What it throws undoes the write. */
  readonly beforeCommit?: (() => void) | undefined;
  readonly onProgress?: (done: number, total: number) => void;
}
