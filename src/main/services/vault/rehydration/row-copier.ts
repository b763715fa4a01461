import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { TableDefinition } from "../../../database/tables/table-definition.ts";
import { settleOwedPackage } from "../../../features/import-v2/packages/owed-package.ts";
import { isWorkspaceSourceUid } from "../../../features/import-v2/shared/workspace-region.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../datastore/datastore-metadata-kv.ts";
import { completeBlock } from "./complete-block.ts";
import { fillGaps } from "./fill-gaps.ts";
import type { LenientVaultReader, PlacedBlock, VaultRow } from "./lenient-vault-reader.ts";

export interface BlockRow extends VaultRow {
  readonly _id: number;
  readonly datastore: number;
  readonly source_uid: string;
  readonly content: string;
  readonly annotations_text: string;
  readonly container: number | null;
  readonly metadata: string | null;
}

export interface DatastoreCopy {
  readonly row: VaultRow & { readonly _id: number };
  readonly datasource: VaultRow & { readonly name: string };
  /** What is noted of the datastore. */
  readonly settings: Readonly<Record<string, string>>;
}

const FIND_BLOCK = "SELECT _id AS id FROM block WHERE source_uid = ? AND datastore = ?";

/** What lies beside the blocks, with the tables that name its types. */
const TYPED_TABLES = [
  ["block_dates", "block_date_types"],
  ["annotation_block_index", "annotation_block_types"],
  ["annotation_mark_index", "annotation_mark_types"],
] as const;

/** Copies rows of an old database into a new one. */
export class RowCopier {
  readonly vault: QueryConnection;
  readonly old: LenientVaultReader;
  /** By table. */
  readonly #columns = new Map<string, ReadonlySet<string>>();
  /** By table, the new numbers of the types by their old ones. */
  readonly #typeIds: ReadonlyMap<string, ReadonlyMap<unknown, number>>;

  constructor(vault: QueryConnection, old: LenientVaultReader) {
    this.vault = vault;
    this.old = old;
    const tables = TYPED_TABLES.filter(([table]) => old.hasTable(table));
    this.#typeIds = new Map(tables.map(([table, types]) => [table, this.#copyTypes(types)]));
  }

  copyTable(table: string, oldTable = table): void {
    for (const row of this.old.readRows(oldTable)) this.insert(table, row);
  }

  /** For a table that may refer to blocks, once these are there: they have other numbers now. */
  copyTableOfBlocks({ name, columns }: TableDefinition): void {
    const references = Object.keys(columns).filter(
      (column) => columns[column]?.references?.table === "block",
    );
    for (const row of this.old.readRows(name)) {
      const renewed = references.map((column) => {
        const block = row[column] === null ? undefined : this.old.findBlock(Number(row[column]));
        return [column, block ? this.findNewNumber(block) : null];
      });
      this.insert(name, { ...row, ...Object.fromEntries(renewed) });
    }
  }

  /** Null where the new database lacks the block. */
  findNewNumber({ source_uid, datastore }: PlacedBlock): number | null {
    return this.vault.get<{ id: number }>(FIND_BLOCK, source_uid, datastore)?.id ?? null;
  }

  /** By the columns that both know. False where the new database has such a row, or could not make sense of it. */
  insert(table: string, row: VaultRow): boolean {
    const known = this.#listColumns(table);
    const columns = Object.keys(row).filter((name) => known.has(name));
    const places = columns.map(() => "?").join(", ");
    const sql = `INSERT OR IGNORE INTO ${table} (${columns.join(", ")}) VALUES (${places})`;
    return this.vault.run(sql, ...columns.map((name) => row[name])).changes > 0;
  }

  /** With its blocks. */
  copyDatastore({ row, datasource, settings }: DatastoreCopy): void {
    this.insert("datasource", datasource);
    const sql = "SELECT _id AS id FROM datasource WHERE name = ?";
    const owner = this.vault.get<{ id: number }>(sql, datasource.name);
    if (!owner || !this.insert("datastore", { ...row, datasource: owner.id })) return;
    const notes = createQueryBuilderDatastoreMetadataKv(this.vault);
    for (const [key, value] of Object.entries(settings)) notes.write(row._id, key, value);
    // An interrupted import of an agent's files names an event of the old database.
    settleOwedPackage(this.vault, row._id, { isOlderOwed: true });
    this.copyBlocks(row._id, (block) => (isOfWorkspace(block) ? completeBlock(block) : {}));
  }

  /**
   * Those of one datastore, under the numbers that they have, each with what the caller changes in it. Answers how many
   * are lost, or null where that can't be told.
   */
  copyBlocks(datastoreId: number, change: (row: BlockRow) => VaultRow = () => ({})): number | null {
    const columns = this.old.listColumns("block");
    let lostCount = 0;
    const { ids, areAll } = this.old.listBlocks(datastoreId);
    for (const id of ids) {
      const row = this.old.findRow<BlockRow>("block", id, columns);
      // In a damaged database, the index may name a text of another source.
      const isOwn = row?.datastore === datastoreId;
      if (isOwn && this.insert("block", { ...row, ...change(row) })) this.#copyTypedRows(id);
      else lostCount += 1;
    }
    fillGaps(this.vault, datastoreId);
    return areAll ? lostCount : null;
  }

  #copyTypes(table: string): ReadonlyMap<unknown, number> {
    const newIds = new Map<unknown, number>();
    for (const { _id, type } of this.old.readRows(table)) {
      this.vault.run(`INSERT OR IGNORE INTO ${table} (type) VALUES (?)`, type);
      const copy = this.vault.get<{ id: number }>(`SELECT _id AS id FROM ${table} WHERE type = ?`, type);
      if (copy) newIds.set(_id, copy.id);
    }
    return newIds;
  }

  #copyTypedRows(blockId: number): void {
    for (const [table, typeIds] of this.#typeIds) {
      for (const { _id, ...row } of this.old.findRowsOfBlock(table, blockId)) {
        this.insert(table, { ...row, type: typeIds.get(row.type) ?? null });
      }
    }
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

/** Besides what people wrote, a project holds the files of its assistant, which are imported. */
const isOfWorkspace = ({ source_uid }: BlockRow): boolean => isWorkspaceSourceUid(String(source_uid));
