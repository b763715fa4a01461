import { existsSync } from "node:fs";
import Database from "better-sqlite3";
import * as sqliteVec from "sqlite-vec";
import type { ConnectionManager } from "../../../database/connection/connection-manager.ts";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { setUpConnection } from "../../../database/connection/set-up-connection.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import { deleteEmbeddingsByGuids, markEmbeddingsStale } from "../../vectors/clean-up-embeddings.ts";
import type { BlockVectorRemoval } from "./delete-block-vectors.ts";

export const HARD_DELETE_DELAY_MS = 5_000;

/** Removes the embeddings of deleted blocks from a vault's semantic database, on connections of its own. */
export class SemanticCleanUp {
  readonly #path: string;

  constructor(connectionManager: Pick<ConnectionManager, "getDatabasePath">, vaultId: string) {
    this.#path = connectionManager.getDatabasePath(vaultDatabaseNames(vaultId).semantic);
  }

  markStale(blockGuids: readonly string[]): number {
    return this.#use((connection) => markEmbeddingsStale(connection, blockGuids));
  }

  /** Never fails: no search finds what stays. */
  hardDelete(
    { guid, logger, speaker }: BlockVectorRemoval,
    blockGuids: readonly string[],
    failure: string,
  ): void {
    try {
      const deleted = this.#use((connection) => {
        sqliteVec.load(connection.raw);
        return deleteEmbeddingsByGuids(connection, blockGuids);
      });
      logger.info(`${speaker} Hard-deleted stale embeddings`, { guid, deleted });
    } catch (error) {
      logger.warn(`${speaker} ${failure}`, { guid, error });
    }
  }

  // The database comes into being with a vault's first embedding, at first as an empty file.
  #use(work: (connection: QueryConnection) => number): number {
    if (!existsSync(this.#path)) return 0;
    const raw = new Database(this.#path, { fileMustExist: true });
    try {
      setUpConnection(raw);
      const connection = new QueryConnection(raw);
      const hasItems = connection.get("SELECT 1 FROM sqlite_master WHERE name = 'semantic_items'");
      return hasItems ? work(connection) : 0;
    } finally {
      raw.close();
    }
  }
}
