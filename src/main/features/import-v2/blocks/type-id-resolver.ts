import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";

export type TypeTable = "annotation_block_types" | "annotation_mark_types" | "block_date_types";

/** Finds the row ids of type names in the vault's lookup tables, and adds names that are new. */
export class TypeIdResolver {
  readonly #ids = new Map<string, number>();
  #hits = 0;
  #misses = 0;

  getOrCreateTypeIdSync(transaction: QueryConnection, table: TypeTable, value: string): number {
    return this.#resolve(transaction, table, value, () => {
      const sql = `SELECT _id FROM ${table} WHERE type = ? LIMIT 1`;
      return transaction.get<{ _id: number }>(sql, value)?._id;
    });
  }

  async getOrCreateTypeId(client: WorkerDbClient, table: TypeTable, value: string): Promise<number> {
    return client.transaction(({ db }) => this.getOrCreateTypeIdSync(db, table, value));
  }

  async getOrCreateTypeIds(
    client: WorkerDbClient,
    table: TypeTable,
    values: readonly string[],
  ): Promise<Map<string, number>> {
    return client.transaction(({ db }) => {
      const found = db.all<{ _id: number; type: string }>(
        `SELECT _id, type FROM ${table} WHERE type IN (SELECT value FROM json_each(?))`,
        JSON.stringify(values.filter((value) => !this.#ids.has(`${table}:${value}`))),
      );
      const stored = new Map(found.map(({ _id, type }) => [type, _id]));
      return new Map(
        values.map((value) => [value, this.#resolve(db, table, value, () => stored.get(value))]),
      );
    });
  }

  clearCache(): void {
    this.#ids.clear();
    this.#hits = 0;
    this.#misses = 0;
  }

  getCacheStats(): { hits: number; misses: number; size: number } {
    return { hits: this.#hits, misses: this.#misses, size: this.#ids.size };
  }

  #resolve(
    transaction: QueryConnection,
    table: TypeTable,
    value: string,
    find: () => number | undefined,
  ): number {
    const key = `${table}:${value}`;
    const known = this.#ids.get(key);
    if (known !== undefined) {
      this.#hits += 1;
      return known;
    }
    this.#misses += 1;
    const id =
      find() ?? Number(transaction.run(`INSERT INTO ${table} (type) VALUES (?)`, value).lastInsertRowid);
    this.#ids.set(key, id);
    return id;
  }
}
