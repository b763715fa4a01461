/*
 * Deletes rows that have outlived their retention and reports how many went from each table. The
 * deletions run one after the other, each through its own call of the `write` that the caller
 * supplies, and measure age against a single moment. Cached results follow their own expiry time,
 * and the function for them can also be called alone.
 */
import type { QueryConnection } from "../../database/connection/query-connection.ts";

/** For how many days things are kept. Sessions stay as long as searches. */
export interface SessionRetention {
  readonly searches_days: number;
  readonly embeddings_days: number;
  readonly patterns_days: number;
}

export interface RemovedRows {
  readonly sessions: number;
  readonly searches: number;
  readonly cache: number;
  readonly embeddings: number;
  readonly patterns: number;
}

export const DEFAULT_RETENTION: SessionRetention = {
  searches_days: 90,
  embeddings_days: 90,
  patterns_days: 365,
};

export const DAY_MS = 24 * 60 * 60 * 1000;

/** An open session stays, however old. A failure ends it: what is gone by then stays gone. */
export function removeOldSessions(
  write: (work: (db: QueryConnection) => number) => number,
  retention: SessionRetention,
): RemovedRows {
  const now = Date.now();
  // The condition begins with the table's name and holds one placeholder, for the time.
  const remove = (condition: string, before: number) =>
    write((db) => db.run(`DELETE FROM ${condition}`, before).changes);
  // With 90 days this is 7,776,000,000 milliseconds before now.
  const searchesBefore = now - retention.searches_days * DAY_MS;
  // The fields are evaluated from top to bottom, which is also the order of deletion. Embeddings
  // with `is_hot` other than 0 stay, whatever their age.
  return {
    sessions: remove("sessions WHERE ended_at IS NOT NULL AND ended_at < ?", searchesBefore),
    searches: remove("searches WHERE timestamp < ?", searchesBefore),
    cache: write((db) => removeExpiredResults(db, now)),
    embeddings: remove(
      "smart_embeddings WHERE last_used_at < ? AND is_hot = 0",
      now - retention.embeddings_days * DAY_MS,
    ),
    patterns: remove("query_patterns WHERE last_seen < ?", now - retention.patterns_days * DAY_MS),
  };
}

/**
 * Invalid entries go even before they expire. An entry that expires exactly at `now` stays until a
 * later call.
 */
export function removeExpiredResults(db: QueryConnection, now: number): number {
  return db.run("DELETE FROM search_cache WHERE expires_at < ? OR is_valid = 0", now).changes;
}
