import Database from "better-sqlite3";
import { BLANKS, hasText } from "../runner/has-text.ts";

/** Tells which of some blocks a vault doesn't have any more, or not with a text. */
export class MissingBlocks implements Disposable {
  readonly #vault: Database.Database;
  readonly #parameters: object;
  readonly #find: Database.Statement<unknown[], string>;

  /** Of one datastore, or of all together. */
  constructor(vaultDbPath: string, datastoreGuid?: string) {
    this.#vault = new Database(vaultDbPath, { readonly: true, fileMustExist: true });
    this.#find = this.#vault
      .prepare<unknown[], string>(
        `SELECT value FROM json_each(@sourceUids) AS wanted WHERE NOT EXISTS (
          SELECT 1 FROM datastore JOIN block ON block.datastore = datastore._id AND block.source_uid = wanted.value
          WHERE datastore.guid = coalesce(@datastoreGuid, datastore.guid) AND ${hasText("block")})`,
      )
      .pluck();
    this.#parameters = { blanks: BLANKS, datastoreGuid: datastoreGuid ?? null };
  }

  find(sourceUids: readonly string[]): string[] {
    return this.#find.all({ ...this.#parameters, sourceUids: JSON.stringify(sourceUids) });
  }

  [Symbol.dispose](): void {
    this.#vault.close();
  }
}
