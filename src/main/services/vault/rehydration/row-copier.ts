import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { LenientVaultReader, VaultRow } from "./lenient-vault-reader.ts";

export interface BlockRow extends VaultRow {
  readonly _id: number;
  readonly content: string;
  readonly container: number | null;
  readonly metadata: string | null;
}

const REMOVE_LOOSE_BLOCKS = `
  DELETE FROM block WHERE datastore = ? AND container IS NOT NULL
    AND NOT EXISTS (SELECT 1 FROM block AS parent WHERE parent._id = block.container)`;

/** Copies rows of an old database into a new one. */
export class RowCopier {
  readonly vault: QueryConnection;
  readonly old: LenientVaultReader;
  /** By table. */
  readonly #columns = new Map<string, ReadonlySet<string>>();

  constructor(vault: QueryConnection, old: LenientVaultReader) {
    this.vault = vault;
    this.old = old;
  }

  copyTable(table: string, oldTable = table): void {
    for (const row of this.old.readRows(oldTable)) this.insert(table, row);
  }

  /** By the columns that both know. False where the new database has such a row, or could not make sense of it. */
  insert(table: string, row: VaultRow): boolean {
    const known = this.#listColumns(table);
    const columns = Object.keys(row).filter((name) => known.has(name));
    const places = columns.map(() => "?").join(", ");
    const sql = `INSERT OR IGNORE INTO ${table} (${columns.join(", ")}) VALUES (${places})`;
    return this.vault.run(sql, ...columns.map((name) => row[name])).changes > 0;
  }

  /**
   * Those of one datastore, under the numbers that they have, each with what the caller changes in it. Answers how many
   * are lost.
   */
  copyBlocks(datastoreId: number, change: (row: BlockRow) => VaultRow): number {
    const columns = this.old.listColumns("block");
    let lostCount = 0;
    for (const id of this.old.listBlocks(datastoreId)) {
      const row = this.old.findRow<BlockRow>("block", id, columns);
      if (!row || !this.insert("block", { ...row, ...change(row) })) lostCount += 1;
    }
    for (let loose = -1; loose !== 0; ) {
      loose = this.vault.run(REMOVE_LOOSE_BLOCKS, datastoreId).changes;
      lostCount += loose;
    }
    return lostCount;
  }

  #listColumns(table: string): ReadonlySet<string> {
    const sql = "SELECT name FROM pragma_table_info(?)";
    const columns =
      this.#columns.get(table) ??
      new Set(this.vault.all<{ name: string }>(sql, table).map(({ name }) => name));
    this.#columns.set(table, columns);
    return columns;
  }
}
