import type Database from "better-sqlite3";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import type { EndedImport } from "../interrupted-datastore.ts";

const LATEST_FIRST = `
  SELECT importId, datastoreGuid, status, reason FROM (
    SELECT correlation AS importId, status, started_at,
      ifnull(IIF(json_valid(data), data ->> '$.datastoreGuid', NULL), correlation) AS datastoreGuid,
      IIF(json_valid(data), data ->> '$.reason', NULL) AS reason
    FROM operations WHERE type IN ('import', 'update')
  )
  WHERE datastoreGuid IN (SELECT value FROM json_each(?)) ORDER BY started_at DESC`;

interface ImportEnd extends EndedImport {
  readonly status: string;
  readonly reason: string | null;
}

/** Of a vault's unfinished datastores, those whose latest import has failed or was cancelled, rather than being cut off. */
export function findFailedImports(
  vault: QueryConnection,
  eventStore: Database.Database,
): readonly EndedImport[] {
  const unfinished = vault.all<{ guid: string }>("SELECT guid FROM datastore WHERE status = 'pending'");
  if (unfinished.length === 0) return [];
  const guids = JSON.stringify(unfinished.map(({ guid }) => guid));
  const ends = eventStore.prepare<[string], ImportEnd>(LATEST_FIRST).all(guids);
  const latest = new Map(ends.toReversed().map((end) => [end.datastoreGuid, end]));
  return [...latest.values()].filter(
    ({ status, reason }) => status === "cancelled" || (status === "failed" && reason !== "interrupted"),
  );
}
