import type { QueryConnection } from "../../../database/connection/query-connection.ts";

export interface NumberedBlock {
  readonly sourceUid: string;
  readonly rowId: number;
}

const CREATE_TABLE = `
  CREATE TEMP TABLE former_number (
    source_uid TEXT PRIMARY KEY, row_id INTEGER NOT NULL UNIQUE, datastore_id INTEGER NOT NULL
  ) WITHOUT ROWID`;

const FORGET = "DELETE FROM temp.former_number WHERE source_uid IN (SELECT value FROM json_each(?))";

const NOTE = `
  INSERT OR REPLACE INTO temp.former_number (source_uid, row_id, datastore_id)
  SELECT value ->> '$.sourceUid', value ->> '$.rowId', ? FROM json_each(?)`;

// A block may live on under its number, and another name.
const FIND_FREE = `
  SELECT former.source_uid AS sourceUid, former.row_id AS rowId
  FROM json_each(?) AS wanted CROSS JOIN temp.former_number AS former ON former.source_uid = wanted.value
  WHERE former.datastore_id = ? AND NOT EXISTS (SELECT 1 FROM main.block WHERE _id = former.row_id)`;

/**
 * Which numbers the blocks of an earlier state had in the vault. Conversations, kept texts and links know entries by these,
 * so blocks that come back get them again. They are noted with the connection on which the state was found out, and hold
 * for what that writes afterwards: imports have connections of their own, and number what they bring anew.
 */
export class FormerNumbers {
  readonly #vault: QueryConnection;
  readonly #datastoreId: number;

  private constructor(vault: QueryConnection, datastoreId: number) {
    this.#vault = vault;
    this.#datastoreId = datastoreId;
  }

  /** In place of those that were noted for another state. */
  static begin(vault: QueryConnection, datastoreId: number): FormerNumbers {
    vault.run("DROP TABLE IF EXISTS temp.former_number");
    vault.run(CREATE_TABLE);
    return new FormerNumbers(vault, datastoreId);
  }

  static find(vault: QueryConnection, datastoreId: number): FormerNumbers | undefined {
    const hasTable = vault.get("SELECT 1 FROM sqlite_temp_master WHERE name = 'former_number'") !== undefined;
    return hasTable ? new FormerNumbers(vault, datastoreId) : undefined;
  }

  note(blocks: readonly NumberedBlock[]): void {
    this.#vault.run(NOTE, this.#datastoreId, JSON.stringify(blocks));
  }

  forget(sourceUids: readonly string[]): void {
    this.#vault.run(FORGET, JSON.stringify(sourceUids));
  }

  /** By `source_uid`, as far as nobody has them now. */
  findFree(sourceUids: readonly string[]): ReadonlyMap<string, number> {
    const found = this.#vault.all<NumberedBlock>(FIND_FREE, JSON.stringify(sourceUids), this.#datastoreId);
    return new Map(found.map(({ sourceUid, rowId }) => [sourceUid, rowId]));
  }
}
