/*
 * Answers enum look-ups from copies of whole tables held in memory. A request goes through
 * #tableOf, which uses the copy if it is recent enough and otherwise has #load read the table and
 * replace it. Changes to a table are not noticed by themselves: they become visible once the copy
 * expires, is cleared or is loaded anew by preloadEnums.
 */
import type { ConnectionManager } from "./connection/connection-manager.ts";
import { DatabaseAPIError } from "./database-errors.ts";

const ONE_HOUR_MS = 3_600_000;

/**
 * Both directions come from the same read and are replaced together, so they cannot describe
 * different states of the table.
 */
interface EnumTableCache {
  readonly valueToId: ReadonlyMap<string, number>;
  readonly idToValue: ReadonlyMap<number, string>;
  readonly loadedAt: number;
}

/** Translates between the ids and the values of small look-up tables, each read whole and kept for a while. */
export class EnumManager {
  readonly #connections: ConnectionManager;
  readonly #cacheTTL: number;
  /**
   * Expired copies stay here until they are replaced or cleared, so the presence of a key does not
   * mean that its copy is still used.
   */
  readonly #cache = new Map<string, EnumTableCache>();

  constructor(connections: ConnectionManager, cacheTTL = ONE_HOUR_MS) {
    this.#connections = connections;
    this.#cacheTTL = cacheTTL;
  }

  /**
   * The work is synchronous, but async turns failures into rejections. A value missing from a
   * recent copy is not searched for in the table, so a row added since then is reported as
   * missing.
   */
  async getEnumId(database: string, enumTable: string, value: string): Promise<number> {
    const id = this.#tableOf(database, enumTable).valueToId.get(value);
    if (id !== undefined) return id;
    throw new DatabaseAPIError(
      `Enum value '${value}' not found in ${database}.${enumTable}`,
      "ENUM_VALUE_NOT_FOUND",
    );
  }

  async getEnumValue(database: string, enumTable: string, id: number): Promise<string> {
    const value = this.#tableOf(database, enumTable).idToValue.get(id);
    if (value !== undefined) return value;
    throw new DatabaseAPIError(`Enum ID ${id} not found in ${database}.${enumTable}`, "ENUM_ID_NOT_FOUND");
  }

  async getEnumIds(
    database: string,
    enumTable: string,
    values: readonly string[],
  ): Promise<Map<string, number>> {
    const ids = new Map<string, number>();
    // The first value loads the table if necessary and the others normally use that copy.
    // Duplicates end up as one entry, an unknown value rejects the call, and an empty list gives
    // an empty map without reading anything.
    for (const value of values) ids.set(value, await this.getEnumId(database, enumTable, value));
    return ids;
  }

  /**
   * Calls #load directly, so even a recent copy is replaced. A table that fails is logged and
   * skipped, and the promise still resolves.
   */
  async preloadEnums(database: string, enumTables: readonly string[]): Promise<void> {
    for (const table of enumTables) {
      try {
        this.#load(database, table);
      } catch (error) {
        console.warn("Failed to pre-load enum table", { database, table, error });
      }
    }
  }

  /**
   * Without a database everything goes, even if a table is named; with both names one copy goes;
   * with the database alone, all of its copies.
   */
  clearCache(database?: string, enumTable?: string): void {
    if (database === undefined) this.#cache.clear();
    else if (enumTable !== undefined) this.#cache.delete(keyOf(database, enumTable));
    else {
      // The closing colon is part of the prefix, so "notes" gives "notes:" and does not match
      // "notes.db:kind".
      const prefix = keyOf(database, "");
      // A Map allows entries to be deleted while its keys are being iterated.
      for (const key of this.#cache.keys()) if (key.startsWith(prefix)) this.#cache.delete(key);
    }
  }

  getStats() {
    const entries = [...this.#cache].map(([key, table]) => ({
      key,
      valueCount: table.valueToId.size,
      loadedAt: table.loadedAt,
      ageMs: Date.now() - table.loadedAt,
      expired: this.#isExpired(table),
    }));
    return { cachedTables: entries.length, entries };
  }

  /**
   * If reloading fails, the error reaches the caller; the expired copy is not used as a
   * substitute.
   */
  #tableOf(database: string, enumTable: string): EnumTableCache {
    const cached = this.#cache.get(keyOf(database, enumTable));
    return cached && !this.#isExpired(cached) ? cached : this.#load(database, enumTable);
  }

  /**
   * The copy is stored only after the read succeeded, so a failing query leaves the cache
   * unchanged. If two rows have the same value, the later one decides the id, while both ids still
   * translate back.
   */
  #load(database: string, enumTable: string): EnumTableCache {
    const connection = this.#connections.getConnection(database);
    const query = connection.compose.selectFrom(enumTable).select(["_id", "value"]);
    const rows = connection.all<{ _id: number; value: string }>(query);
    const table = {
      valueToId: new Map(rows.map((row) => [row.value, row._id])),
      idToValue: new Map(rows.map((row) => [row._id, row.value])),
      loadedAt: Date.now(),
    };
    this.#cache.set(keyOf(database, enumTable), table);
    return table;
  }

  /**
   * A copy whose age equals the limit is still valid: with one hour, 3,600,000 ms is accepted and
   * 3,600,001 is not.
   */
  #isExpired({ loadedAt }: EnumTableCache): boolean {
    return Date.now() - loadedAt > this.#cacheTTL;
  }
}

function keyOf(database: string, enumTable: string): string {
  return `${database}:${enumTable}`;
}
