import { existsSync } from "node:fs";
import { resolve } from "node:path";
import type { Connection, Table } from "@lancedb/lancedb";
import type { Schema } from "apache-arrow";
import { messageOf } from "../../../libs/message-of.ts";
import { loadLance } from "./lance-library.ts";

const MAX_ATTEMPTS = 5;

/** The tables of one folder, which comes into being with the first of them. */
export class LanceFolder {
  readonly path: string;
  #connection: Promise<Connection> | undefined;

  constructor(path: string) {
    this.path = resolve(path);
  }

  /** Creates the folder. */
  async connect(): Promise<Connection> {
    this.#connection ??= loadLance().then(({ connect }) => connect(this.path));
    try {
      return await this.#connection;
    } catch (error) {
      this.#connection = undefined;
      throw error;
    }
  }

  async listTables(): Promise<string[]> {
    return existsSync(this.path) ? (await this.connect()).tableNames() : [];
  }

  hasTable(name: string): Promise<boolean> {
    return this.withTable(name, false, async () => true);
  }

  /** Leaves a table that exists as it is. */
  async createTable(name: string, schema: Schema): Promise<void> {
    const connection = await this.connect();
    const table = await connection.createEmptyTable(name, schema, { mode: "create", existOk: true });
    table.close();
  }

  /**
   * Gives `missing` when there is no such table. The work may be done again from its start: a compaction meanwhile
   * removes the files of the version that an open table stands on.
   */
  async withTable<Result>(
    name: string,
    missing: Result,
    work: (table: Table) => Promise<Result>,
  ): Promise<Result> {
    for (let attempt = 1; ; attempt += 1) {
      const table = await this.#openTable(name);
      if (!table) return missing;
      try {
        return await work(table);
      } catch (error) {
        if (attempt === MAX_ATTEMPTS || !/not found/i.test(messageOf(error))) throw error;
      } finally {
        table.close();
      }
    }
  }

  async close(): Promise<void> {
    const connection = await this.#connection?.catch(() => undefined);
    this.#connection = undefined;
    connection?.close();
  }

  // The database also lists a table whose creation was cut off, of which there is nothing to open.
  async #openTable(name: string): Promise<Table | undefined> {
    if (!existsSync(this.path)) return undefined;
    const connection = await this.connect();
    try {
      return await connection.openTable(name);
    } catch (error) {
      if (messageOf(error).startsWith(`Table '${name}' was not found`)) return undefined;
      throw error;
    }
  }
}
