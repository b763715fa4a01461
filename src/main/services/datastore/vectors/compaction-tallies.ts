import { readFile, rename, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { resolveLanceDbRootPath } from "../../vectors/resolve-lance-db-root-path.ts";
import type { DatastoreServices } from "../datastore-services.ts";
import { type CompactionTally, EMPTY_TALLY } from "./compaction-tally.ts";
import { type CompactionTallyStore, createCompactionTallyStore } from "./compaction-tally-store.ts";

const TALLY_FILENAME = "vector-compaction.json";

/** Keeps the tally of each vault beside its vectors. Without databases nothing is counted. */
export class CompactionTallies {
  readonly #services: Pick<DatastoreServices, "dbInfra" | "logger">;
  #store: CompactionTallyStore | undefined;

  constructor(services: Pick<DatastoreServices, "dbInfra" | "logger">) {
    this.#services = services;
  }

  getCompactionTallyStore(): CompactionTallyStore | null {
    const { dbInfra, logger } = this.#services;
    if (!dbInfra) return null;
    this.#store ??= createCompactionTallyStore(
      {
        resolvePath: (vaultId) =>
          join(dirname(resolveLanceDbRootPath(dbInfra.connectionManager, vaultId)), TALLY_FILENAME),
        readFile: (path) => readFile(path, "utf8"),
        async writeFileAtomic(path, text) {
          await writeFile(`${path}.tmp`, text, "utf8");
          await rename(`${path}.tmp`, path);
        },
      },
      logger,
    );
    return this.#store;
  }

  async recordVectorCompactionDeletions(vaultId: string, deletedCount: number): Promise<void> {
    if (deletedCount > 0) await this.getCompactionTallyStore()?.record(vaultId, deletedCount);
  }

  async getVectorCompactionTally(vaultId: string): Promise<CompactionTally> {
    return (await this.getCompactionTallyStore()?.get(vaultId)) ?? EMPTY_TALLY;
  }

  async subtractVectorCompactionTally(vaultId: string, snapshot: CompactionTally): Promise<void> {
    await this.getCompactionTallyStore()?.subtract(vaultId, snapshot);
  }
}
