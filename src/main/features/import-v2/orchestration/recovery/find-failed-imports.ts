import type Database from "better-sqlite3";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import type { EndedImport } from "../interrupted-datastore.ts";

/** A datastore's first import bears its guid, and each repetition of that is an update of it. */
const OLDEST_FIRST = `
  SELECT correlation AS importId, correlation AS datastoreGuid, status, started_at AS startedAt,
    IIF(json_valid(data), data ->> '$.reason', NULL) AS reason
  FROM operations WHERE correlation IN (SELECT value FROM json_each(:guids))
  UNION ALL
  SELECT correlation, data ->> '$.datastoreGuid', status, started_at, data ->> '$.reason'
  FROM operations WHERE started_at >= :since AND type = 'update' AND json_valid(data)
    AND data ->> '$.datastoreGuid' IN (SELECT value FROM json_each(:guids))
  ORDER BY startedAt`;

interface ImportEnd extends EndedImport {
  readonly status: string;
  readonly reason: string | null;
}

/** Of a vault's unfinished datastores, those whose latest import has failed or was cancelled, rather than being cut off. */
export function findFailedImports(
  vault: QueryConnection,
  eventStore: Database.Database,
): readonly EndedImport[] {
  const unfinished = vault.all<{ guid: string; ctime: number | null }>(
    "SELECT guid, ctime FROM datastore WHERE status = 'pending'",
  );
  if (unfinished.length === 0) return [];
  const guids = JSON.stringify(unfinished.map(({ guid }) => guid));
  const since = Math.min(...unfinished.map(({ ctime }) => ctime ?? 0));
  const ends = eventStore.prepare<[object], ImportEnd>(OLDEST_FIRST).all({ guids, since });
  const latest = new Map(ends.map((end) => [end.datastoreGuid, end]));
  return [...latest.values()].filter(
    ({ status, reason }) => status === "cancelled" || (status === "failed" && reason !== "interrupted"),
  );
}
