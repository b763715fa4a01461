import type { CountedSource } from "../../../../shared/data-grid/data-grid-requests.ts";
import {
  CALENDARS,
  type EntriesApart,
  type EntryCount,
  OTHERS,
} from "../../../../shared/datasources/entries-apart.ts";
import type { QueryConnection } from "../connection/query-connection.ts";

const NONE = "false";

/** What people count as the entries of such a source, as a condition on the rows of its blocks. */
export const isEntryOf = (datasourceName: string): string =>
  `is_entry = 1 AND NOT ${isAmong([CALENDARS], datasourceName)}`;

/** Those of them that aren't what such a source is said to hold. */
export const isOtherEntryOf = (datasourceName: string): string =>
  `is_entry = 1 AND ${isAmong(OTHERS, datasourceName)}`;

/**
 * How many entries a datastore holds. Indexes tell it, mostly without a look at the blocks. Older vaults are asked this while
 * they are upgraded, so it may need no column that is newer than their version 43.
 */
export const countEntries = (vault: QueryConnection, datastoreId: number): EntryCount =>
  vault.get<EntryCount>(selectEntryCount(nameDatasource(vault, datastoreId)), datastoreId)!;

/** The same for a thread, with the number of the datastore as its only parameter. */
export function selectEntryCount(datasourceName: string): string {
  const count = (condition: string) =>
    `(SELECT count(*) FROM block WHERE datastore = counted._id AND ${condition})`;
  const [calendars, others] = [[CALENDARS], OTHERS].map((parts) => isAmong(parts, datasourceName));
  // With the plus, SQLite goes through the few roots, not through all entries.
  const calendarCount = calendars === NONE ? 0 : count(`+is_entry = 1 AND ${calendars}`);
  return `SELECT ${count("is_entry = 1")} - ${calendarCount} AS "all",
    ${others === NONE ? 0 : count(`is_entry = 1 AND ${others}`)} AS others
    FROM datastore AS counted WHERE _id = ?`;
}

/** Those that are being deleted count no more. */
export function countEntriesOfAll(vault: QueryConnection): CountedSource[] {
  const datastores = vault.all<{ id: number }>("SELECT _id AS id FROM datastore WHERE status <> 'deleting'");
  return datastores.map(({ id }) => ({ datastoreId: id, ...countEntries(vault, id) }));
}

function nameDatasource(vault: QueryConnection, datastoreId: number): string {
  const sql = `
    SELECT datasource.name FROM datastore JOIN datasource ON datasource._id = datastore.datasource
    WHERE datastore._id = ?`;
  return vault.get<{ name: string }>(sql, datastoreId)?.name ?? "";
}

function isAmong(parts: readonly EntriesApart[], datasourceName: string): string {
  const conditions = parts
    .filter(({ kinds }) => kinds.includes(datasourceName))
    .map(({ condition }) => `(${condition})`);
  return conditions.length > 0 ? `(${conditions.join(" OR ")})` : NONE;
}
