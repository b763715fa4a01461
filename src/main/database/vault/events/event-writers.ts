/*
 * Writes the rows of a vault's event log through a client that runs one SQL statement per call. An
 * event takes two steps: createEventRecord inserts the base row and answers its id, then the
 * caller puts that id into a typed row and hands it to the insert function of its kind. Those
 * functions only pick a table definition; insertEvent derives the statement from its columns. No
 * transaction is opened here, so a caller that needs both rows to stand or fall together has to
 * provide one.
 */
import type { TableDefinition } from "../../tables/table-definition.ts";
import {
  eventDelete,
  eventExport,
  eventImport,
  eventReparse,
  eventRewind,
  eventUpdate,
  VERIFICATION,
} from "../schema/event-tables.ts";
import type {
  DeleteEventRow,
  ExportEventRow,
  ImportEventRow,
  ReparseEventRow,
  RewindEventRow,
  TypedEventRow,
  UpdateEventRow,
} from "./event-rows.ts";

/** Runs one statement on a vault's database, in whichever thread that is open. */
export interface EventLogClient {
  execute(
    sql: string,
    parameters?: readonly unknown[],
  ): Promise<{ readonly rows: readonly Readonly<Record<string, unknown>>[] }>;
}

/** Writes the base row of an event and answers its id. The row of the event's own kind follows later. */
export async function createEventRecord(
  client: EventLogClient,
  typeName: string,
  guid: string,
): Promise<number> {
  // The kind is inserted only when the lookup finds no row: the first "import" adds it, and the
  // second gets the same id back from the SELECT.
  const type =
    (await firstId(client, "SELECT _id FROM event_type WHERE type = ? LIMIT 1", typeName)) ??
    (await firstId(client, "INSERT INTO event_type (type) VALUES (?) RETURNING _id", typeName));
  const insert = "INSERT INTO event (guid, type, ctime) VALUES (?, ?, ?) RETURNING _id";
  const eventId = await firstId(client, insert, guid, type, Date.now());
  // Without an id the typed row could not point to its event, so the work stops here.
  if (eventId === undefined) throw new Error(`No id was given to the event ${guid}`);
  return eventId;
}

export function insertImportEvent(client: EventLogClient, row: ImportEventRow): Promise<void> {
  return insertEvent(client, eventImport, row);
}

export function insertUpdateEvent(client: EventLogClient, row: UpdateEventRow): Promise<void> {
  return insertEvent(client, eventUpdate, row);
}

export function insertRewindEvent(client: EventLogClient, row: RewindEventRow): Promise<void> {
  return insertEvent(client, eventRewind, row);
}

export function insertDeleteEvent(client: EventLogClient, row: DeleteEventRow): Promise<void> {
  return insertEvent(client, eventDelete, row);
}

export function insertReparseEvent(client: EventLogClient, row: ReparseEventRow): Promise<void> {
  return insertEvent(client, eventReparse, row);
}

export function insertExportEvent(client: EventLogClient, row: ExportEventRow): Promise<void> {
  return insertEvent(client, eventExport, row);
}

async function insertEvent(
  client: EventLogClient,
  table: TableDefinition,
  row: TypedEventRow,
): Promise<void> {
  // Whether an event's package is sound is found out later, by the verification.
  const columns = Object.keys(table.columns).filter((column) => !(column in VERIFICATION));
  // Column names are turned into field names at run time, so the row is read through a map of its
  // own entries.
  const fields = new Map<string, unknown>(Object.entries(row));
  const places = columns.map(() => "?").join(", ");
  // A field that is absent or undefined is bound as an explicit NULL, so a column's default does
  // not apply, while 0 and empty strings are kept. A field without a matching column is not
  // written.
  await client.execute(
    `INSERT INTO ${table.name} (${columns.join(", ")}) VALUES (${places})`,
    columns.map((column) => fields.get(fieldOf(column)) ?? null),
  );
}

/**
 * Turns event_sequence into eventSequence. The datastore column is the exception, because its row
 * field carries the suffix Id.
 */
function fieldOf(column: string): string {
  if (column === "datastore") return "datastoreId";
  return column.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase());
}

/**
 * Serves lookups and inserts alike, provided that the statement yields a column called _id;
 * without a row the answer is undefined.
 */
async function firstId(
  client: EventLogClient,
  sql: string,
  ...parameters: unknown[]
): Promise<number | undefined> {
  const { rows } = await client.execute(sql, parameters);
  return rows[0]?._id as number | undefined;
}
