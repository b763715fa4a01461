import Database from "better-sqlite3";
import { hasErrorCode } from "../../../../../libs/has-error-code.ts";
import { messageOf } from "../../../../../libs/message-of.ts";
import { SqliteFetchError } from "../../../../../libs/sqlite-fetch-error.ts";
import { APPLE_NOTES_ENTITY_TYPES } from "../apple-notes-entity-types.ts";
import { type NoteStoreColumns, SQL_QUERIES } from "./notes-queries.ts";
import type {
  AccountRow,
  AttachmentRow,
  FolderRow,
  InlineAttachmentRow,
  MediaRow,
  NoteDataRow,
  NoteRow,
} from "./notes-rows.ts";

export interface FolderDates {
  readonly ZFOLDER: number | null;
  readonly count: number;
  readonly ZCREATIONDATE3: number | null;
  readonly ZMODIFICATIONDATE1: number | null;
}

const NOTES_AT_ONCE = 200;

/** The kinds of rows, by the names that Notes has for them. */
const ENTITY_NAMES = {
  NOTE: "ICNote",
  FOLDER: "ICFolder",
  ATTACHMENT: "ICAttachment",
  ACCOUNT: "ICAccount",
  INLINE_ATTACHMENT: "ICInlineAttachment",
} as const;

/** Notes finds its rows by what belongs together. Only an import goes through all of a kind. */
const ADD_INDEX = "CREATE INDEX IF NOT EXISTS import_by_entity ON ZICCLOUDSYNCINGOBJECT (Z_ENT)";

/** Reads a copy of the database of Notes, of any version, one note at a time. */
export class NotesDatabase {
  readonly #database: Database.Database;
  readonly #columns: NoteStoreColumns;
  readonly #entities: Readonly<Record<keyof typeof ENTITY_NAMES, number>>;
  readonly #statements = new Map<string, Database.Statement>();

  constructor(path: string, columns: NoteStoreColumns) {
    this.#database = new Database(path, { fileMustExist: true });
    this.#database.exec(ADD_INDEX);
    this.#columns = columns;
    this.#entities = this.#readEntities();
  }

  close(): void {
    this.#database.close();
  }

  listFolders(): FolderRow[] {
    return this.#all("folders", SQL_QUERIES.folders(this.#columns), { entity: this.#entities.FOLDER });
  }

  listAccounts(): AccountRow[] {
    return this.#all("accounts", SQL_QUERIES.accounts(this.#columns), { entity: this.#entities.ACCOUNT });
  }

  summarizeNotes(includeDeleted: boolean): FolderDates[] {
    return this.#all("noteDates", SQL_QUERIES.noteDates(this.#columns, includeDeleted), {
      entity: this.#entities.NOTE,
    });
  }

  *iterateNotes(includeDeleted: boolean): Generator<NoteRow> {
    const sql = SQL_QUERIES.notes(this.#columns, includeDeleted);
    let page: NoteRow[];
    let after = 0;
    do {
      page = this.#all<NoteRow>("notes", sql, { entity: this.#entities.NOTE, after, limit: NOTES_AT_ONCE });
      yield* page;
      after = page.at(-1)?.Z_PK ?? after;
    } while (page.length === NOTES_AT_ONCE);
  }

  findBody(note: number): NoteDataRow | undefined {
    return this.#all<NoteDataRow>("noteData", SQL_QUERIES.noteData(), { note })[0];
  }

  /** What was taken out of a note stays in the database for a while. */
  listAttachments(note: number, includeDeleted: boolean): AttachmentRow[] {
    const parameters = { entity: this.#entities.ATTACHMENT, note };
    return this.#all("attachments", SQL_QUERIES.attachments(this.#columns, includeDeleted), parameters);
  }

  findMedia(media: number): MediaRow | undefined {
    return this.#all<MediaRow>("media", SQL_QUERIES.media(this.#columns), { media })[0];
  }

  findInlineAttachment(identifier: string): InlineAttachmentRow | undefined {
    const parameters = { entity: this.#entities.INLINE_ATTACHMENT, identifier };
    return this.#all<InlineAttachmentRow>(
      "inlineAttachments",
      SQL_QUERIES.inlineAttachments(this.#columns),
      parameters,
    )[0];
  }

  /** Each version of Notes numbers its kinds of rows anew. */
  #readEntities() {
    const rows = this.#all<{ Z_ENT: number; Z_NAME: string }>(
      "kinds of rows",
      "SELECT Z_ENT, Z_NAME FROM Z_PRIMARYKEY",
      {},
    );
    const numbers = new Map(rows.map(({ Z_ENT, Z_NAME }) => [Z_NAME, Z_ENT]));
    const entities = Object.entries(ENTITY_NAMES).map(([kind, name]) => [
      kind,
      numbers.get(name) ?? APPLE_NOTES_ENTITY_TYPES[kind as keyof typeof ENTITY_NAMES],
    ]);
    return Object.fromEntries(entities) as Record<keyof typeof ENTITY_NAMES, number>;
  }

  #all<Row>(label: string, sql: string, parameters: Readonly<Record<string, unknown>>): Row[] {
    try {
      const statement = this.#statements.get(sql) ?? this.#database.prepare(sql);
      this.#statements.set(sql, statement);
      return statement.all(parameters) as Row[];
    } catch (cause) {
      const message = `Sqlite query '${label}' failed (db: ${this.#database.name}): ${messageOf(cause)}`;
      throw new SqliteFetchError("query", message, cause);
    }
  }
}

/** Whether the file is a database in which Notes keeps what was written. */
export function holdsNotes(path: string): boolean {
  const database = new Database(path, { fileMustExist: true });
  try {
    const tables = "'ZICCLOUDSYNCINGOBJECT', 'ZICNOTEDATA', 'Z_PRIMARYKEY'";
    return database.prepare(`SELECT 1 FROM sqlite_schema WHERE name IN (${tables})`).all().length === 3;
  } catch (error) {
    if (hasErrorCode(error, "SQLITE_NOTADB")) return false;
    throw error;
  } finally {
    database.close();
  }
}
