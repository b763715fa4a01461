import { existsSync } from "node:fs";
import Database from "better-sqlite3";
import * as sqliteVec from "sqlite-vec";
import { withSqliteRetry } from "../../../core/retry/sqlite-busy-retry.ts";
import type { ConnectionManager } from "../../../database/connection/connection-manager.ts";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { setUpConnection } from "../../../database/connection/set-up-connection.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import { deleteEmbeddingsByGuids, markEmbeddingsStale } from "../../vectors/clean-up-embeddings.ts";
import type { BlockVectorRemoval } from "./delete-block-vectors.ts";

export const HARD_DELETE_DELAY_MS = 5_000;

// Workers write embeddings meanwhile. Waiting for them inside SQLite would freeze the window.
const LONGEST_STALL_MS = 20;
const PATIENCE = { maxAttempts: 12, baseDelayMs: 200, maxDelayMs: 2_000 };

/** Removes the embeddings of deleted blocks from a vault's semantic database, on connections of its own. */
export class SemanticCleanUp {
  readonly #path: string;

  constructor(connectionManager: Pick<ConnectionManager, "getDatabasePath">, vaultId: string) {
    this.#path = connectionManager.getDatabasePath(vaultDatabaseNames(vaultId).semantic);
  }

  markStale(blockGuids: readonly string[]): Promise<number> {
    return this.#use((connection) => markEmbeddingsStale(connection, blockGuids));
  }

  /** Never fails: no search finds what stays. */
  async hardDelete(
    { guid, logger, speaker }: BlockVectorRemoval,
    blockGuids: readonly string[],
    failure: string,
  ): Promise<void> {
    try {
      const deleted = await this.#use((connection) => {
        sqliteVec.load(connection.raw);
        return deleteEmbeddingsByGuids(connection, blockGuids);
      });
      logger.info(`${speaker} Hard-deleted stale embeddings`, { guid, deleted });
    } catch (error) {
      logger.warn(`${speaker} ${failure}`, { guid, error });
    }
  }

  #use(work: (connection: QueryConnection) => number): Promise<number> {
    return withSqliteRetry(async () => this.#useOnce(work), PATIENCE);
  }

  // The database comes into being with a vault's first embedding, at first as an empty file.
  #useOnce(work: (connection: QueryConnection) => number): number {
    if (!existsSync(this.#path)) return 0;
    const raw = new Database(this.#path, { fileMustExist: true, timeout: LONGEST_STALL_MS });
    try {
      setUpConnection(raw, LONGEST_STALL_MS);
      const connection = new QueryConnection(raw);
      const hasItems = connection.get("SELECT 1 FROM sqlite_master WHERE name = 'semantic_items'");
      return hasItems ? work(connection) : 0;
    } finally {
      raw.close();
    }
  }
}
