import { mkdirSync } from "node:fs";
import { dirname } from "node:path";
import { gzipSync } from "node:zlib";
import Database from "better-sqlite3";
import type { NoteAttributeRun } from "../body/decode-note.ts";
import { getProtoRoot } from "../body/note-schema.ts";
import { CORE_NOTESTORE_COLUMNS } from "../source/detect-notes-db.ts";

type Row = Readonly<Record<string, unknown>>;
type MadeRun = Omit<Partial<NoteAttributeRun>, "length" | "attachmentInfo"> & {
  readonly attachmentInfo?: { readonly attachmentIdentifier: string; readonly typeUTI: string };
};

/** A stretch of text with its look. */
export type MadeText = readonly [text: string, run?: MadeRun];

/** Not those that the oldest Notes had. */
const ENTITIES = {
  ICNote: 11,
  ICFolder: 14,
  ICAttachment: 4,
  ICAccount: 13,
  ICInlineAttachment: 8,
  ICMedia: 10,
};

const SECONDS_FROM_1970_TO_2001 = 978_307_200;
export const notesTime = (iso: string): number => Date.parse(iso) / 1000 - SECONDS_FROM_1970_TO_2001;

const encode = (name: string, value: object): Buffer =>
  Buffer.from(getProtoRoot().lookupType(name).encode(value).finish());

/** As it stands in the cell of a table. */
export function encodeText(...texts: readonly MadeText[]): Buffer {
  const attributeRun = texts.map(([text, run]) => ({ ...run, length: text.length }));
  return encode("String", { string: texts.map(([text]) => text).join(""), attributeRun });
}

export function encodeBody(...texts: readonly MadeText[]): Buffer {
  const version = [{ data: encodeText(...texts) }, { data: Buffer.from("older") }];
  return gzipSync(encode("Document", { version }));
}

/** The rows of a store, each with the name of its kind; a note with its `body`. */
export type MadeRow = Row & {
  readonly is: keyof typeof ENTITIES;
  readonly body?: Buffer;
  readonly isEncrypted?: boolean;
};

/** The connection stays open, as that of Notes does, so that the rows stand in the write-ahead log. */
export function writeNotes(
  path: string,
  rows: readonly MadeRow[],
  without: readonly string[] = [],
): Database.Database {
  mkdirSync(dirname(path), { recursive: true });
  const names = rows.flatMap(({ is: _, body: _body, isEncrypted: _isEncrypted, ...row }) => Object.keys(row));
  const columns = [...new Set([...CORE_NOTESTORE_COLUMNS, "ZACCOUNT7", ...names])].filter(
    (name) => name !== "Z_PK" && !without.includes(name),
  );
  const database = new Database(path);
  database.pragma("journal_mode = WAL");
  database.exec(`
    CREATE TABLE ZICCLOUDSYNCINGOBJECT (Z_PK INTEGER PRIMARY KEY, ${columns.join(", ")});
    CREATE TABLE ZICNOTEDATA (Z_PK INTEGER PRIMARY KEY, ZNOTE, ZDATA, ZCRYPTOINITIALIZATIONVECTOR, ZCRYPTOTAG);
    CREATE TABLE Z_PRIMARYKEY (Z_ENT, Z_NAME)`);
  const addEntity = database.prepare("INSERT INTO Z_PRIMARYKEY VALUES (?, ?)");
  for (const [name, number] of Object.entries(ENTITIES)) addEntity.run(number, name);
  for (const row of rows) addRow(database, row);
  return database;
}

export function addRow(database: Database.Database, { is, body, isEncrypted, ...row }: MadeRow): void {
  const stored: Row = { ...row, Z_ENT: ENTITIES[is], ...(body && { ZNOTEDATA: row.Z_PK }) };
  const columns = Object.keys(stored);
  const values = columns.map(() => "?").join(", ");
  database
    .prepare(`INSERT INTO ZICCLOUDSYNCINGOBJECT (${columns.join(", ")}) VALUES (${values})`)
    .run(Object.values(stored));
  if (!body) return;
  const tag = isEncrypted ? Buffer.from("tag") : null;
  database
    .prepare("INSERT INTO ZICNOTEDATA (ZNOTE, ZDATA, ZCRYPTOTAG) VALUES (?, ?, ?)")
    .run(row.Z_PK, body, tag);
}
