// Run by a test in several threads at once: writes the same records as the others, and compacts after each batch.
import { workerData } from "node:worker_threads";
import { LanceDBProvider } from "../lance-db-provider.ts";

export interface WritingThreadData {
  readonly rootPath: string;
  readonly collection: string;
  readonly rounds: number;
}

const { rootPath, collection, rounds } = workerData as WritingThreadData;
const logger = { debug() {}, info() {}, warn: console.warn, error: console.error };

for (let round = 0; round < rounds; round += 1) {
  // As the workers do, each operation opens the database for itself. Half of a batch is in the next one, too.
  const provider = new LanceDBProvider({ rootPath, logger });
  const records = Array.from({ length: 20 }, (_, index) => ({
    id: `${round * 10 + index}`,
    embedding: [1, index],
    metadata: { blockId: "block", vaultId: "" },
  }));
  await provider.upsert(collection, records);
  await provider.optimize(collection, { cleanupOlderThanMs: Date.now() });
  await provider.disconnect();
}
