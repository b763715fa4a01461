import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { PACKAGE_EVENT_TABLES } from "../../../../database/vault/schema/event-tables.ts";
import type { TempDatabase } from "../../framework/temp-database.ts";
import { readEventMetadata } from "../data-archive-marker.ts";
import type { DiffRecord } from "./diff-page.ts";

interface PackagedEvent {
  readonly vaultDb: QueryConnection;
  readonly datastoreGuid: string;
  readonly datastoreDir: string;
  readonly eventSequence: number;
}

/** A rewind's package bears the name of the database in which the earlier state was rebuilt. */
export const nameRebuiltState = (datastoreGuid: string, sequence: number | string): string =>
  `reconstruct-${datastoreGuid}-${sequence}`;

const SELECT_IMPORT_ID = PACKAGE_EVENT_TABLES.map(({ name, columns }) => {
  const rebuiltState = `iif(${name}.metadata ->> '$.hasForeignNumbers', NULL, $rebuiltState || target_sequence)`;
  const importId = "target_sequence" in columns ? rebuiltState : "event.guid";
  return `SELECT ${importId} AS importId FROM ${name} JOIN event ON event._id = event_id
    WHERE datastore_guid = $guid AND event_sequence = $sequence`;
}).join(" UNION ALL ");

/**
 * Whether the numbers in an event's package are those of this very database. One that was rebuilt has numbered all blocks
 * anew, and one that was put back from a copy has given the numbers since then to others: neither knows the event.
 */
export async function isNumberedHere(event: PackagedEvent): Promise<boolean> {
  const { vaultDb, datastoreGuid: guid, datastoreDir, eventSequence: sequence } = event;
  const rebuiltState = nameRebuiltState(guid, "");
  const known = vaultDb.get<{ importId: string | null }>(SELECT_IMPORT_ID, { guid, sequence, rebuiltState });
  if (!known?.importId) return false;
  const metadata = await readEventMetadata(datastoreDir, sequence).catch(() => null);
  return metadata?.importId === known.importId;
}

const FORGET = "UPDATE former_row SET source_uid = NULL WHERE source_uid IN (SELECT value FROM json_each(?))";
const NOTE = `
  INSERT INTO former_row (row_id, source_uid, last_uid)
  SELECT CAST(value ->> 'block_primary_key' AS INTEGER), value ->> 'sourceUid', value ->> 'sourceUid'
  FROM json_each(?) WHERE TRUE
  ON CONFLICT DO UPDATE SET source_uid = excluded.source_uid`;

/** Notes the numbers of the blocks that come back with an event that is undone, in place of what was noted of later ones. */
export function followNumbers(
  tempDb: TempDatabase,
  undone: readonly DiffRecord[],
  { areOwn }: { readonly areOwn: boolean },
): void {
  const others = undone.filter(({ diff_type }) => diff_type === "added" || diff_type === "deleted");
  tempDb.run(FORGET, JSON.stringify(others.map(({ sourceUid }) => sourceUid)));
  if (!areOwn) return;
  const returning = others.filter(
    ({ diff_type, block_primary_key }) => diff_type === "deleted" && block_primary_key,
  );
  const numbered = returning.map(({ sourceUid, block_primary_key }) => ({ sourceUid, block_primary_key }));
  tempDb.run(NOTE, JSON.stringify(numbered));
}
