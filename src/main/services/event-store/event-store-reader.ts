import type Database from "better-sqlite3";
import type { Operation, StoredEvent } from "./event-store-row.ts";

export interface OperationsQuery {
  readonly vault_id?: string;
  readonly type?: string;
  readonly actor?: string;
  /** The earliest start, in milliseconds since the Unix epoch. */
  readonly from_ts?: number;
  readonly limit?: number;
  readonly offset?: number;
}

/** Reads operations and their events as they are stored. */
export class EventStoreReader {
  readonly #connection: Database.Database;

  constructor(connection: Database.Database) {
    this.#connection = connection;
  }

  /** The latest first. */
  listOperations({ limit = 50, offset = 0, ...filter }: OperationsQuery = {}): Operation[] {
    const conditions = {
      vault_id: "vault_id = @vault_id",
      type: "type = @type",
      actor: "actor = @actor",
      from_ts: "started_at >= @from_ts",
    };
    const given = Object.entries(conditions).flatMap(([name, condition]) =>
      filter[name as keyof typeof filter] === undefined ? [] : [condition],
    );
    const where = given.length > 0 ? `WHERE ${given.join(" AND ")}` : "";
    return this.#connection
      .prepare<object, Operation>(
        `SELECT * FROM operations ${where} ORDER BY started_at DESC LIMIT @limit OFFSET @offset`,
      )
      .all({ ...filter, limit, offset });
  }

  getOperation(correlation: string): Operation | null {
    const select = this.#connection.prepare<string, Operation>(
      "SELECT * FROM operations WHERE correlation = ?",
    );
    return select.get(correlation) ?? null;
  }

  /** What was begun before a moment, in milliseconds since the Unix epoch, and has no end. */
  getUnfinishedOperations(type: string, startedBefore: number): Operation[] {
    return this.#connection
      .prepare<[string, number], Operation>(
        "SELECT * FROM operations WHERE status = 'running' AND type = ? AND started_at < ?",
      )
      .all(type, startedBefore);
  }

  getEventsByCorrelation(correlation: string): StoredEvent[] {
    return this.#connection
      .prepare<string, StoredEvent>("SELECT * FROM events WHERE correlation = ? ORDER BY seq")
      .all(correlation);
  }

  /** Takes a full-text query. The best matches come first. */
  searchEvents(query: string, limit = 50): StoredEvent[] {
    // Older files can index events that are gone, whose texts only the join leaves unread.
    return this.#connection
      .prepare<[string, number], StoredEvent>(
        `SELECT events.* FROM events_fts JOIN events ON events.seq = events_fts.rowid
         WHERE events_fts MATCH ? ORDER BY events_fts.rank LIMIT ?`,
      )
      .all(query, limit);
  }

  getRecentEvents(limit = 100): StoredEvent[] {
    return this.#connection
      .prepare<number, StoredEvent>("SELECT * FROM events ORDER BY seq DESC LIMIT ?")
      .all(limit);
  }
}
