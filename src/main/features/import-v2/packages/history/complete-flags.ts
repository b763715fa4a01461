/*
 * Fills in missing boundary and entry flags of CSV records from the vault's `block` table, with
 * one query for all of them.
 */
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import type { CsvRecord } from "../../shared/csv.ts";

interface Flags {
  readonly source_uid: string;
  readonly is_boundary: number | null;
  readonly is_entry: number | null;
}

/** Older packages don't tell which blocks are boundaries and entries. The vault does, for blocks that it still has. */
export function completeFlags(
  records: readonly CsvRecord[],
  vaultDb: QueryConnection,
  datastoreId: number,
): readonly CsvRecord[] {
  const incomplete = records.filter((record) => record.is_entry === undefined);
  if (incomplete.length === 0) return records;
  // The names travel as one JSON text, so the number of SQL parameters doesn't grow with the
  // records.
  const rows = vaultDb.all<Flags>(
    `SELECT source_uid, is_boundary, is_entry FROM block
     WHERE datastore = ? AND source_uid IN (SELECT value FROM json_each(?))`,
    datastoreId,
    JSON.stringify(incomplete.map(({ sourceUid }) => sourceUid)),
  );
  const known = new Map(rows.map((row) => [row.source_uid, row]));
  return records.map((record) => {
    // Records that have their flags, or whose block has left the vault, are passed on as they are.
    const live = record.is_entry === undefined ? known.get(record.sourceUid ?? "") : undefined;
    if (!live) return record;
    // Flags are texts, as in the CSV; null becomes "0".
    return { ...record, is_boundary: String(live.is_boundary ?? 0), is_entry: String(live.is_entry ?? 0) };
  });
}
