/*
 * Stores memory records as rows of the memory_records table and turns them back on reading. Writes
 * go through one private method that hands them to writeWithoutStalling, whereas reads use the
 * connection directly. The mapping between records and rows, including JSON for structured and
 * source, is left to toMemoryRecord and toMemoryRecordRow.
 */
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { writeWithoutStalling } from "../../../../database/write-without-stalling.ts";
import {
  type MemoryRecord,
  type MemoryRecordRow,
  toMemoryRecord,
  toMemoryRecordRow,
} from "./memory-record.ts";

/**
 * A field that is left out sets no condition, and those given must hold together.
 */
export interface MemoryRecordFilter {
  readonly vaultId?: string;
  readonly category?: string;
  readonly minConfidence?: number;
  /** Times count themselves. */
  readonly createdAfter?: string;
  /**
   * Compared as text, which matches the order of time only as long as times share one ISO format
   * and zone.
   */
  readonly createdBefore?: string;
}

/** Keeps what the assistant knows about the user and their projects. */
export class DurableMemoryStore {
  readonly #connection: QueryConnection;

  constructor(connection: QueryConnection) {
    this.#connection = connection;
  }

  /** The table comes with the database. */
  async initialize(): Promise<void> {}

  /** A record that is known keeps the time at which it was made. */
  async upsert(record: MemoryRecord): Promise<void> {
    const row = toMemoryRecordRow(record);
    // These two columns are kept out of the update on conflict. The others are overwritten, also
    // with null, so a caller has to pass the whole record and not just what changed.
    const { id: _id, created_at: _createdAt, ...changes } = row;
    const { compose } = this.#connection;
    const query = compose
      .insertInto("memory_records")
      .values(row)
      .onConflict((conflict) => conflict.column("id").doUpdateSet(changes));
    // An insert and an update are one statement, so no separate look-up for the id is needed.
    await this.#write(query.compile());
  }

  async remove(recordId: string): Promise<void> {
    // An id that isn't there deletes no row and raises no error.
    await this.#write("DELETE FROM memory_records WHERE id = ?", recordId);
  }

  async get(recordId: string): Promise<MemoryRecord | null> {
    const row = this.#connection.get<MemoryRecordRow>("SELECT * FROM memory_records WHERE id = ?", recordId);
    return row ? toMemoryRecord(row) : null;
  }

  async query(filter: MemoryRecordFilter = {}): Promise<MemoryRecord[]> {
    const { vaultId, category, minConfidence, createdAfter, createdBefore } = filter;
    // Each condition is tested against undefined and not for truth, so that a minConfidence of 0
    // or an empty vaultId still counts as a condition.
    const query = this.#connection.compose
      .selectFrom("memory_records")
      .selectAll()
      .$if(vaultId !== undefined, (rows) => rows.where("vault_id", "=", vaultId))
      .$if(category !== undefined, (rows) => rows.where("category", "=", category))
      .$if(minConfidence !== undefined, (rows) => rows.where("confidence", ">=", minConfidence))
      .$if(createdAfter !== undefined, (rows) => rows.where("created_at", ">=", createdAfter))
      .$if(createdBefore !== undefined, (rows) => rows.where("created_at", "<=", createdBefore));
    return this.#connection.all<MemoryRecordRow>(query.compile()).map(toMemoryRecord);
  }

  getByCategory(category: string, vaultId: string): Promise<MemoryRecord[]> {
    return this.query({ category, vaultId });
  }

  async clear(): Promise<void> {
    // Empties the table for every vault, not just one.
    await this.#write("DELETE FROM memory_records");
  }

  /**
   * Takes the same arguments as the connection's run: the query, as text or compiled, and then the
   * values to bind.
   */
  async #write(...[query, ...parameters]: Parameters<QueryConnection["run"]>): Promise<void> {
    await writeWithoutStalling(
      () => this.#connection,
      (connection) => connection.run(query, ...parameters),
    );
  }
}
