import type { WorkerPoolSubsystem } from "../../core/workers/worker-pool-subsystem.ts";

/** What others need of the vector store. */
export interface VectorInfrastructure {
  readonly provider: VectorProvider;
  /** Names the collection of a vault. */
  readonly collectionManager: { resolve(vaultId: string, collectionType: string): string };
  /** Fails while the provider is not ready. */
  assertAvailable(): void;
  /** Removes a collection in a worker's thread and answers whether there was one. */
  dropCollection(workerPool: WorkerPoolSubsystem, vaultId: string, collectionName: string): Promise<boolean>;
  shutdown(): void | Promise<void>;
}

export interface VectorProvider {
  readonly name: "lancedb" | "sqlite-vec";
  disconnect(): Promise<void>;
  getCollection(name: string): Promise<{ readonly name: string } | null>;
  /** Answers how many vectors it removed. */
  deleteByBlockIds(name: string, blockIds: readonly string[]): Promise<number>;
}
