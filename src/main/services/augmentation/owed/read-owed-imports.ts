/*
 * Joins the consumers still waiting for temporary databases with the vault's import events, giving
 * one item per import. Listing reads only the vault; the temporary database is opened when
 * `describe` is called, to count the changes the vault's record may lack. What was announced at an
 * import's end is thus rebuilt after a restart, while an import that has just ended hands on its
 * own event.
 */
import Database from "better-sqlite3";
import { parseRecord } from "../../../../../shared/values.ts";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readInThread } from "../../../database/queries/read-in-thread.ts";
import type { WaitingConsumer } from "../jobs/temp-db-consumer-registry.ts";
import type { ImportOperationCompleted } from "../operations/import-operation-completed.ts";

/** An import from which something is still to be derived. */
export interface OwedImport {
  readonly importId: string;
  readonly datastoreGuid: string;
  readonly tempDbPath: string;
  readonly consumers: readonly string[];
  /** What was announced when it ended. Fails without its temporary database. */
  readonly describe: () => Promise<ImportOperationCompleted>;
}

interface ImportRow {
  readonly importId: string;
  readonly datastoreGuid: string;
  readonly isUpdate: 0 | 1;
  readonly eventSequence: number | null;
  readonly metadata: string | null;
  readonly time: number;
}

/**
 * The three event tables are read as one, with a literal telling updates and reparses (1) from
 * first imports (0). The ids travel as one JSON array, so a single parameter serves any number of
 * them. There is no ORDER BY: the caller takes the order from elsewhere.
 */
const SELECT_IMPORTS = `
  SELECT event.guid AS importId, datastore_guid AS datastoreGuid, is_update AS isUpdate,
    event_sequence AS eventSequence, changed.metadata, event.ctime AS time
  FROM event JOIN (
    SELECT event_id, datastore_guid, event_sequence, metadata, 0 AS is_update FROM event_import
    UNION ALL SELECT event_id, datastore_guid, event_sequence, metadata, 1 FROM event_update
    UNION ALL SELECT event_id, datastore_guid, event_sequence, metadata, 1 FROM event_reparse
  ) AS changed ON changed.event_id = event._id
  WHERE event.guid IN (SELECT value FROM json_each(?))`;

/**
 * The imports among the waiting consumers, oldest first. The others are datastores that went back. `current` is the
 * import that has just ended, if there is one.
 */
export function readOwedImports(
  vault: QueryConnection,
  vaultId: string,
  waiting: readonly WaitingConsumer[],
  current?: ImportOperationCompleted,
): OwedImport[] {
  // Groups keep the order in which their ids first appear, so "oldest first" rests on the order of
  // `waiting`, not on the query.
  const waitingFor = Map.groupBy(waiting, ({ importId }) => importId);
  const rows = vault.all<ImportRow>(SELECT_IMPORTS, JSON.stringify([...waitingFor.keys()]));
  const imports = new Map(rows.map((row) => [row.importId, row]));
  return [...waitingFor].flatMap(([importId, found]) => {
    // A group has at least one member, and its members share the import's one file, so the first
    // one's path serves for all.
    const { tempDbPath } = found[0]!;
    const base = { importId, tempDbPath, consumers: found.map(({ consumer }) => consumer) };
    // Comes before the row lookup, so the event at hand is used whole and needs neither the
    // vault's row nor the temporary database.
    if (importId === current?.importId) {
      return { ...base, datastoreGuid: current.datastoreId, describe: async () => current };
    }
    const row = imports.get(importId);
    // No import event has this id, as with a rewind, whose ledger is handled separately.
    if (!row) return [];
    const describe = () => rebuildCompletionEvent(vaultId, row, tempDbPath);
    return { ...base, datastoreGuid: row.datastoreGuid, describe };
  });
}

async function rebuildCompletionEvent(
  vaultId: string,
  { importId, datastoreGuid, isUpdate, eventSequence, metadata, time }: ImportRow,
  tempDbPath: string,
): Promise<ImportOperationCompleted> {
  // Metadata that is null or yields no record leaves all three names undefined, and the fallbacks
  // below apply.
  const { datastoreName, datasourceName, triggeredBy } = parseRecord(metadata) ?? {};
  // The duration isn't among the columns read, hence 0. A null sequence is left out altogether,
  // because the field is optional but not nullable.
  return {
    importId,
    vaultId,
    tempDbPath,
    datastoreId: datastoreGuid,
    datastoreName: String(datastoreName ?? datastoreGuid),
    datasourceName: String(datasourceName ?? ""),
    isUpdate: isUpdate === 1,
    durationMs: 0,
    statistics: await countBlockChanges(tempDbPath),
    timestamp: time,
    correlation: { triggeredBy: String(triggeredBy ?? "user") },
    ...(eventSequence !== null && { eventSequence }),
  };
}

/** The vault's record of an import doesn't tell all of them. */
async function countBlockChanges(tempDbPath: string): Promise<ImportOperationCompleted["statistics"]> {
  // A missing file throws here, and `runOperation` turns that into a failed result.
  const tempDb = new Database(tempDbPath, { readonly: true, fileMustExist: true });
  try {
    const rows = await readInThread<{ diff_type: string; count: number }>(
      new QueryConnection(tempDb),
      "SELECT diff_type, count(*) AS count FROM diff_result GROUP BY diff_type",
    );
    // GROUP BY gives no row for a kind without changes. Rows of 3 added and 1 deleted become 3, 0
    // and 1.
    const counts = new Map(rows.map(({ diff_type, count }) => [diff_type, count]));
    return {
      blocksAdded: counts.get("added") ?? 0,
      blocksModified: counts.get("modified") ?? 0,
      blocksDeleted: counts.get("deleted") ?? 0,
    };
  } finally {
    // Also reached when the query throws, so no open handle is left on a file that is to be
    // deleted later.
    tempDb.close();
  }
}
