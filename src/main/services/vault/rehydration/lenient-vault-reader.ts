import { existsSync } from "node:fs";
import Database from "better-sqlite3";
import { QueryConnection } from "../../../database/connection/query-connection.ts";

export type VaultRow = Readonly<Record<string, unknown>>;

export interface PlacedBlock {
  readonly source_uid: string;
  readonly datastore: number;
}

interface FoundBlocks {
  readonly ids: readonly number[];
  readonly areAll: boolean;
}

interface BlockScan extends Pick<FoundBlocks, "areAll"> {
  readonly byDatastore: ReadonlyMap<number, readonly number[]>;
}

/** Under this name, a row tells where it stands in its table. */
const PLACE = "@place";

/** Reads a vault's database of any version, also a damaged one: what can't be read is passed over. */
export class LenientVaultReader {
  readonly #connection: QueryConnection;
  /** Otherwise there may be tables of which nothing is known. */
  readonly #knowsAllTables: boolean;
  #hasPassedOver = false;
  #scan: BlockScan | undefined;

  private constructor(path: string) {
    const raw = new Database(path, { fileMustExist: true });
    raw.pragma("query_only = ON");
    // Without this, part of a damaged page can pass for rows.
    raw.pragma("cell_size_check = ON");
    // Nothing is written, but so a file can be read that lacks its end, or part of its schema.
    raw.unsafeMode();
    raw.pragma("writable_schema = ON");
    this.#connection = new QueryConnection(raw);
    this.#knowsAllTables = this.#canReadSchema();
  }

  /** Undefined where there is none, or nothing of a vault can be read in it. */
  static open(path: string): LenientVaultReader | undefined {
    if (!existsSync(path)) return undefined;
    const reader = new LenientVaultReader(path);
    if (reader.hasTable("block")) return reader;
    reader.close();
    return undefined;
  }

  close(): void {
    this.#connection.raw.close();
  }

  hasTable(table: string): boolean {
    return this.listColumns(table).length > 0;
  }

  /** None where the table is missing. */
  listColumns(table: string): string[] {
    try {
      const columns = this.#connection.all<{ name: string }>("SELECT name FROM pragma_table_info(?)", table);
      return columns.map(({ name }) => name);
    } catch (error) {
      requireDamage(error);
      return [];
    }
  }

  /** In the order in which they stand there. */
  *readRows<Row = VaultRow>(table: string, columns = this.listColumns(table)): Generator<Row> {
    if (!this.hasTable(table)) return;
    const sql = `SELECT rowid AS "${PLACE}", ${listNames(columns)} FROM "${table}" WHERE rowid > ? ORDER BY rowid`;
    const rows = this.#connection.raw.prepare<[number], VaultRow>(sql);
    const nextRow = this.#connection.raw.prepare<[number], VaultRow>(`${sql} LIMIT 1`);
    for (let last: number | undefined = 0; last !== undefined; ) {
      try {
        for (const { [PLACE]: place, ...row } of rows.iterate(last)) {
          last = Number(place);
          yield row as Row;
        }
        return;
      } catch (error) {
        requireDamage(error);
        this.#hasPassedOver = true;
        last = findEndOfDamage(nextRow, last);
      }
    }
  }

  /** By its number. */
  findRow<Row = VaultRow>(table: string, id: unknown, columns = this.listColumns(table)): Row | undefined {
    try {
      return this.#connection.get<Row>(`SELECT ${listNames(columns)} FROM "${table}" WHERE _id = ?`, id);
    } catch (error) {
      requireDamage(error);
      return undefined;
    }
  }

  /** What a block is called in every database of the vault. */
  findBlock(id: number): PlacedBlock | undefined {
    return this.findRow<PlacedBlock>("block", id, ["source_uid", "datastore"]);
  }

  /** Of a table that tells more of blocks. */
  findRowsOfBlock(table: string, blockId: number): VaultRow[] {
    try {
      return this.#connection.all<VaultRow>(`SELECT * FROM "${table}" WHERE block = ?`, blockId);
    } catch (error) {
      requireDamage(error);
      return [];
    }
  }

  /** The numbers of a datastore's blocks, and whether there may be more. Reads no block unless the index is damaged. */
  listBlocks(datastoreId: number): FoundBlocks {
    try {
      const sql =
        "SELECT _id AS id FROM block INDEXED BY idx_block_datastore WHERE datastore = ? ORDER BY _id";
      const rows = this.#connection.all<{ id: number }>(sql, datastoreId);
      return { ids: rows.map(({ id }) => id), areAll: true };
    } catch (error) {
      if (!isMissing(error)) requireDamage(error);
      this.#scan ??= this.#scanBlocks();
      return { ids: this.#scan.byDatastore.get(datastoreId) ?? [], areAll: this.#scan.areAll };
    }
  }

  /** Null where that can't be told. A table that the database never had has no rows. */
  count(query: string, ...parameters: readonly unknown[]): number | null {
    try {
      const sql = `SELECT count(*) AS count FROM ${query}`;
      return this.#connection.get<{ count: number }>(sql, ...parameters)!.count;
    } catch (error) {
      if (isMissing(error)) return this.#knowsAllTables ? 0 : null;
      requireDamage(error);
      return null;
    }
  }

  #scanBlocks(): BlockScan {
    this.#hasPassedOver = false;
    const byDatastore = new Map<number, number[]>();
    const blocks = this.readRows<{ _id: number; datastore: number }>("block", ["_id", "datastore"]);
    for (const { _id, datastore } of blocks) {
      const ids = byDatastore.get(datastore);
      if (ids) ids.push(_id);
      else byDatastore.set(datastore, [_id]);
    }
    return { byDatastore, areAll: !this.#hasPassedOver };
  }

  #canReadSchema(): boolean {
    try {
      this.#connection.all("SELECT sql FROM sqlite_master");
      return true;
    } catch (error) {
      requireDamage(error);
      return false;
    }
  }
}

/** Whether the database has no table or index of that name. */
const isMissing = (error: unknown): boolean =>
  error instanceof Database.SqliteError && error.code === "SQLITE_ERROR";

const listNames = (columns: readonly string[]): string => columns.map((name) => `"${name}"`).join(", ");

/** The place after which rows can be read again, or nothing where the rest of the table is lost. */
function findEndOfDamage(nextRow: Database.Statement<[number], VaultRow>, last: number): number | undefined {
  const isReadableAfter = (place: number): boolean => {
    try {
      nextRow.get(place);
      return true;
    } catch (error) {
      requireDamage(error);
      return false;
    }
  };
  let leap = 1;
  while (!isReadableAfter(last + leap)) {
    leap *= 2;
    if (last + leap > Number.MAX_SAFE_INTEGER) return undefined;
  }
  let damaged = last + Math.floor(leap / 2);
  let readable = last + leap;
  while (readable - damaged > 1) {
    const middle = Math.floor((damaged + readable) / 2);
    if (isReadableAfter(middle)) readable = middle;
    else damaged = middle;
  }
  return readable;
}

/** Passes on whatever else has gone wrong: the same rows may be read another time. */
function requireDamage(error: unknown): void {
  const isDamage = error instanceof Database.SqliteError && /^SQLITE_(CORRUPT|NOTADB|IOERR)/.test(error.code);
  if (!isDamage) throw error;
}
