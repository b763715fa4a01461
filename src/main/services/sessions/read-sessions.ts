/*
 * Reads sessions, and figures about them, from the `sessions` table and writes nothing. A single
 * lookup and a page of history share one mapper from column names to record fields. History and
 * statistics each build one piece of SQL with the filter and use it in two queries, so that both
 * queries of a pair select by the same rules and values.
 */
import { parseRecord } from "../../../../shared/values.ts";
import type { QueryConnection } from "../../database/connection/query-connection.ts";
import type {
  SearchSession,
  SessionHistory,
  SessionHistoryRequest,
  SessionStats,
} from "./session-records.ts";

interface SessionRow {
  readonly id: string;
  readonly started_at: number;
  readonly ended_at: number | null;
  readonly user_id: string | null;
  readonly session_type: string;
  readonly metadata: string | null;
  readonly total_searches: number | null;
  readonly total_actions: number | null;
}

/** The latest one of those that the condition lets through. */
export function findSession(
  db: QueryConnection,
  condition: string,
  ...values: readonly string[]
): SearchSession | undefined {
  // The condition becomes part of the SQL text, so values belong in `values`, one for each
  // placeholder in it.
  const row = db.get<SessionRow>(
    `SELECT * FROM sessions WHERE ${condition} ORDER BY started_at DESC, rowid DESC LIMIT 1`,
    ...values,
  );
  // Without a match the result stays undefined and the mapper is not called.
  return row && toSession(row);
}

export function readSessionHistory(
  db: QueryConnection,
  { limit = 10, offset = 0, userId, startDate, endDate }: SessionHistoryRequest,
): SessionHistory {
  // An empty user id and a date of 0 become null and filter nothing. Both dates are inclusive.
  const range = { userId: userId || null, startDate: startDate || null, endDate: endDate || null };
  const matching = `FROM sessions
    WHERE (@userId IS NULL OR user_id = @userId) AND (@startDate IS NULL OR started_at >= @startDate)
      AND (@endDate IS NULL OR started_at <= @endDate)`;
  const rows = db.all<SessionRow>(
    `SELECT * ${matching} ORDER BY started_at DESC, rowid DESC LIMIT @limit OFFSET @offset`,
    { ...range, limit, offset },
  );
  // Counts without limit and offset: of 25 matches, offset 20 and limit 10 give 5 sessions but a
  // total of 25. A count without groups yields a row even when nothing matches, hence the
  // assertion.
  const { total } = db.get<{ total: number }>(`SELECT count(*) AS total ${matching}`, range)!;
  return { sessions: rows.map(toSession), total };
}

export function readSessionStats(db: QueryConnection, start: number, userId?: string): SessionStats {
  const range = { start, userId: userId || null };
  const matching = "FROM sessions WHERE started_at >= @start AND (@userId IS NULL OR user_id = @userId)";
  // An average skips nulls, so open sessions, which have no end, do not weigh on the duration: 10,
  // 30 and an open one give 20. Where there is nothing to average, `coalesce` turns null into 0.
  const totals = db.get<Omit<SessionStats, "sessionsByType">>(
    `SELECT count(*) AS totalSessions, count(*) FILTER (WHERE ended_at IS NULL) AS activeSessions,
      coalesce(avg(ended_at - started_at), 0) AS averageSessionDuration,
      coalesce(avg(total_searches), 0) AS averageSearchesPerSession,
      coalesce(avg(total_actions), 0) AS averageActionsPerSession ${matching}`,
    range,
  )!;
  const types = db.all<{ type: string; count: number }>(
    `SELECT session_type AS type, count(*) AS count ${matching} GROUP BY session_type`,
    range,
  );
  return { ...totals, sessionsByType: Object.fromEntries(types.map(({ type, count }) => [type, count])) };
}

function toSession(row: SessionRow): SearchSession {
  const metadata = parseRecord(row.metadata);
  // A missing user or missing metadata leaves its key out altogether, as the optional fields of
  // the record ask. Totals that are null count as 0.
  return {
    id: row.id,
    startedAt: row.started_at,
    endedAt: row.ended_at,
    ...(row.user_id !== null && { userId: row.user_id }),
    sessionType: row.session_type,
    ...(metadata && { metadata }),
    totalSearches: row.total_searches ?? 0,
    totalActions: row.total_actions ?? 0,
  };
}
