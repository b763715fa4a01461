/*
 * Reads and deletes rows of the `searches` table through the connection the caller passes in, and
 * keeps no state of its own. Filters that are not given are bound as null, and the SQL then lets
 * every row through. Recent and earlier searches pass through one mapper that nests the context,
 * while popular queries come back just as the database counts them.
 */
import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { normalizeQuery } from "./search-text.ts";
import type { EarlierSearches, ForgottenSearches, PopularSearch, RecentSearch } from "./session-records.ts";

interface SearchRow {
  readonly query: string;
  readonly type: string;
  readonly id: string | null;
  readonly time: number;
}

/** The latest first. */
export function readRecentSearches(
  db: QueryConnection,
  limit: number,
  sessionId?: string,
  vaultId?: string,
): RecentSearch[] {
  // An empty id becomes null as well, so it filters nothing. The rowid settles the order of
  // searches with the same timestamp.
  const rows = db.all<SearchRow>(
    `SELECT query, context_type AS type, context_id AS id, timestamp AS time FROM searches
    WHERE (@sessionId IS NULL OR session_id = @sessionId) AND (@vaultId IS NULL OR vault_id = @vaultId)
    ORDER BY timestamp DESC, rowid DESC LIMIT @limit`,
    { limit, sessionId: sessionId || null, vaultId: vaultId || null },
  );
  return rows.map(toRecentSearch);
}

/** The session that was searched in last comes first. */
export function readEarlierSearches(db: QueryConnection, vaultId: string, limit: number): EarlierSearches[] {
  // Repeats of a search within a session and context fold into one row with its last time: times
  // 10 and 20 give one row with 20. The limit counts these rows, not sessions, so it can cut the
  // list of a session short.
  const rows = db.all<SearchRow & { sessionId: string | null }>(
    `SELECT query, context_type AS type, context_id AS id, max(timestamp) AS time, session_id AS sessionId
    FROM searches WHERE vault_id = ? GROUP BY session_id, normalized_query, context_type, context_id
    ORDER BY time DESC, max(rowid) DESC LIMIT ?`,
    vaultId,
    limit,
  );
  // Groups keep the order in which their keys first appear, so the sorting by time also sorts the
  // sessions. Rows A at 30, B at 20 and A at 10 give A with 30 and 10, then B with 20. Searches
  // without a session share the group null.
  return [...Map.groupBy(rows, ({ sessionId }) => sessionId)].map(([sessionId, ofSession]) => ({
    sessionId,
    searches: ofSession.map(toRecentSearch),
  }));
}

export function removeSearches(
  db: QueryConnection,
  { vaultId, query, sessionId }: ForgottenSearches,
): number {
  // Undefined means any session, null only the searches without one. `IS` also matches null, which
  // `=` would not.
  const inSession = sessionId === undefined ? "" : "AND session_id IS @sessionId";
  // The text is normalized because it is compared with the normalized column. A query of blanks
  // becomes an empty text and does not count as "no query".
  return db.run(
    `DELETE FROM searches
    WHERE vault_id = @vaultId AND (@query IS NULL OR normalized_query = @query) ${inSession}`,
    { vaultId, query: query === undefined ? null : normalizeQuery(query), sessionId: sessionId ?? null },
  ).changes;
}

/** The most frequent first. */
export function readPopularSearches(
  db: QueryConnection,
  limit: number,
  after: number,
  vaultId?: string,
): PopularSearch[] {
  // A search made exactly at `after` is not counted.
  return db.all<PopularSearch>(
    `SELECT query, count(*) AS count FROM searches
    WHERE timestamp > @after AND (@vaultId IS NULL OR vault_id = @vaultId)
    GROUP BY query ORDER BY count DESC LIMIT @limit`,
    { limit, after, vaultId: vaultId || null },
  );
}

function toRecentSearch({ query, type, id, time }: SearchRow): RecentSearch {
  return { query, context: { type, id }, timestamp: time };
}
