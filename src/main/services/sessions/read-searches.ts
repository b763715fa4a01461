import type { QueryConnection } from "../../database/connection/query-connection.ts";
import type { PopularSearch, RecentSearch } from "./session-records.ts";

/** The latest first. */
export function readRecentSearches(
  db: QueryConnection,
  limit: number,
  sessionId?: string,
  vaultId?: string,
): RecentSearch[] {
  const rows = db.all<{ query: string; type: string; id: string | null; time: number }>(
    `SELECT query, context_type AS type, context_id AS id, timestamp AS time FROM searches
    WHERE (@sessionId IS NULL OR session_id = @sessionId) AND (@vaultId IS NULL OR vault_id = @vaultId)
    ORDER BY timestamp DESC, rowid DESC LIMIT @limit`,
    { limit, sessionId: sessionId || null, vaultId: vaultId || null },
  );
  return rows.map(({ query, type, id, time }) => ({ query, context: { type, id }, timestamp: time }));
}

/** The most frequent first. */
export function readPopularSearches(
  db: QueryConnection,
  limit: number,
  after: number,
  vaultId?: string,
): PopularSearch[] {
  return db.all<PopularSearch>(
    `SELECT query, count(*) AS count FROM searches
    WHERE timestamp > @after AND (@vaultId IS NULL OR vault_id = @vaultId)
    GROUP BY query ORDER BY count DESC LIMIT @limit`,
    { limit, after, vaultId: vaultId || null },
  );
}
