import Database from "better-sqlite3";
import type { RecordCount } from "../../../../../shared/vaults/written-records.ts";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { RULES_FROM_MEMBERS } from "../../../database/vault/migrations/steps/organisation-steps.ts";
import { parseRecord } from "../../../libs/parse-record.ts";
import { DERIVED_DATASOURCE } from "../../augmentation/texts/derived-datasource.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../datastore/datastore-metadata-kv.ts";
import { countWrittenRecords } from "./count-written-records.ts";
import { LenientVaultReader, type VaultRow } from "./lenient-vault-reader.ts";
import { removeLooseRows } from "./remove-loose-rows.ts";

export interface DatabasePair {
  /** The new one, with all sources. */
  readonly path: string;
  readonly oldPath: string;
}

/** Each after those that it refers to. None of them refers to blocks by their numbers. Saved searches run again. */
const COPIED_TABLES = [
  "tag",
  "tag_item_datastore",
  "project",
  "project_member",
  "project_scope_rule",
  "vault_collection",
  "vault_collection_item",
  "vault_collection_project",
  "vault_context_package",
  "vault_context_package_job",
  "vault_context_package_artifact",
  "vault_context_package_chunk",
  "discovery_provenance",
  "link_preview_resource",
  "link_preview",
  "inbox_candidate",
] as const;

/** As old vaults call them that were upgraded. */
const FORMER_NAMES: Readonly<Record<string, string>> = { project_member: "project_member_deprecated" };

/**
 * Copies from the old database what no import brings back: what people have written and marked. Nobody may write to either
 * of them. Takes long, so it is to be called in a thread. Answers what stays behind.
 */
export function takeOverWrittenRecords({ path, oldPath }: DatabasePair): RecordCount[] {
  const before = countWrittenRecords(oldPath);
  const old = LenientVaultReader.open(oldPath);
  if (!old) return before;
  const raw = new Database(path);
  try {
    // Rows can come before those that they refer to.
    raw.pragma("foreign_keys = OFF");
    const vault = new QueryConnection(raw);
    vault.transaction(() => new TakeOver(vault, old).run());
  } finally {
    raw.close();
    old.close();
  }
  const after = new Map(countWrittenRecords(path).map(({ record, count }) => [record, count ?? 0]));
  return before
    .map(({ record, count }) => ({ record, count: count === null ? null : count - after.get(record)! }))
    .filter(({ count }) => count === null || count > 0);
}

interface BlockRow extends VaultRow {
  readonly metadata: string | null;
}

interface PlacedBlock {
  readonly source_uid: string;
  readonly datastore: number;
}

const RESTORE_TAGS = `
  INSERT OR IGNORE INTO tag_item_block (tag_id, block_id, added_at, source, metadata)
  SELECT stone.tag_id, block._id, stone.added_at, stone.source, stone.metadata FROM block_tag_tombstone AS stone
  CROSS JOIN block ON block.source_uid = stone.block_source_uid AND block.datastore = stone.datastore_id`;
const FORGET_RESTORED_TAGS = `
  DELETE FROM block_tag_tombstone WHERE EXISTS (
    SELECT 1 FROM block WHERE source_uid = block_source_uid AND datastore = datastore_id)`;
const REMOVE_LOOSE_BLOCKS = `
  DELETE FROM block WHERE datastore = ? AND container IS NOT NULL
    AND NOT EXISTS (SELECT 1 FROM block AS parent WHERE parent._id = block.container)`;

class TakeOver {
  readonly #vault: QueryConnection;
  readonly #old: LenientVaultReader;
  /** By table. */
  readonly #columns = new Map<string, ReadonlySet<string>>();

  constructor(vault: QueryConnection, old: LenientVaultReader) {
    this.#vault = vault;
    this.#old = old;
  }

  run(): void {
    for (const table of COPIED_TABLES) this.#copyTable(table);
    if (!this.#old.hasTable("project_scope_rule")) this.#vault.run(RULES_FROM_MEMBERS);
    for (const datastoreId of this.#copyDatastores()) this.#copyBlocks(datastoreId);
    this.#copyTagsOfBlocks();
    removeLooseRows(this.#vault, [...COPIED_TABLES, "tag_item_block", "block_tag_tombstone"]);
  }

  #copyTable(table: string): void {
    const formerName = FORMER_NAMES[table];
    const oldTable = formerName === undefined || this.#old.hasTable(table) ? table : formerName;
    for (const row of this.#old.readRows(oldTable)) this.#insert(table, row);
  }

  /** Those with what is written in projects, and with the texts that were kept. Answers their numbers. */
  #copyDatastores(): number[] {
    const projects = [...this.#old.readRows<{ datastore_id: number }>("project", ["datastore_id"])];
    const ofProjects = new Set(projects.map((project) => project.datastore_id));
    const datasources = new Map(
      [...this.#old.readRows<{ _id: number; name: string }>("datasource")].map((row) => [row._id, row]),
    );
    const copied: number[] = [];
    for (const row of this.#old.readRows<{ _id: number; datasource: number; status: string }>("datastore")) {
      const datasource = datasources.get(row.datasource);
      const isWritten = ofProjects.has(row._id) || datasource?.name === DERIVED_DATASOURCE;
      if (!datasource || !isWritten || row.status === "deleting") continue;
      this.#insert("datasource", datasource);
      // One that was imported is there already.
      if (this.#insert("datastore", row)) copied.push(row._id);
    }
    this.#copyNotes(new Set(copied));
    return copied;
  }

  #copyNotes(datastoreIds: ReadonlySet<number>): void {
    const keys = new Map(
      [...this.#old.readRows<{ _id: number; key: string }>("datastore_metadata_keys")].map((row) => [
        row._id,
        row.key,
      ]),
    );
    const notes = createQueryBuilderDatastoreMetadataKv(this.#vault);
    const rows = this.#old.readRows<{ datastore: number; key: number; value: string }>("datastore_metadata");
    for (const { datastore, key, value } of rows) {
      const name = keys.get(key);
      if (name !== undefined && datastoreIds.has(datastore)) notes.write(datastore, name, value);
    }
  }

  #copyBlocks(datastoreId: number): void {
    const columns = this.#old.listColumns("block");
    for (const id of this.#old.listBlocks(datastoreId)) {
      const row = this.#old.findRow<BlockRow>("block", id, columns);
      if (row) this.#insert("block", { ...row, metadata: this.#renewOrigin(row.metadata) });
    }
    while (this.#vault.run(REMOVE_LOOSE_BLOCKS, datastoreId).changes > 0);
  }

  /** A text that was derived from an imported entry names it by its number, which is another one now. */
  #renewOrigin(metadata: string | null): string | null {
    const described = parseRecord(metadata);
    const origin = described?.augmentation as { readonly source_block_id?: number } | undefined;
    const source = origin?.source_block_id && this.#findOldBlock(origin.source_block_id);
    if (!source) return metadata;
    const sql = "SELECT _id AS source_block_id FROM block WHERE source_uid = ? AND datastore = ?";
    const renewed = this.#vault.get<{ source_block_id: number }>(sql, source.source_uid, source.datastore);
    return JSON.stringify({ ...described, augmentation: { ...origin, ...renewed } });
  }

  #copyTagsOfBlocks(): void {
    const now = Date.now();
    for (const { block_id: id, ...row } of this.#old.readRows<{ block_id: number }>("tag_item_block")) {
      const block = this.#findOldBlock(id);
      if (!block) continue;
      const identity = { datastore_id: block.datastore, block_source_uid: block.source_uid };
      this.#insert("block_tag_tombstone", { ...row, ...identity, tombstoned_at: now });
    }
    this.#vault.run(RESTORE_TAGS);
    this.#vault.run(FORGET_RESTORED_TAGS);
    // Those of blocks that were gone before.
    this.#copyTable("block_tag_tombstone");
  }

  #findOldBlock(id: number): PlacedBlock | undefined {
    return this.#old.findRow<PlacedBlock>("block", id, ["source_uid", "datastore"]);
  }

  /** By the columns that both know. False where the new database has such a row, or could not make sense of it. */
  #insert(table: string, row: VaultRow): boolean {
    const known = this.#listColumns(table);
    const columns = Object.keys(row).filter((name) => known.has(name));
    const places = columns.map(() => "?").join(", ");
    const sql = `INSERT OR IGNORE INTO ${table} (${columns.join(", ")}) VALUES (${places})`;
    return this.#vault.run(sql, ...columns.map((name) => row[name])).changes > 0;
  }

  #listColumns(table: string): ReadonlySet<string> {
    const sql = "SELECT name FROM pragma_table_info(?)";
    const columns =
      this.#columns.get(table) ??
      new Set(this.#vault.all<{ name: string }>(sql, table).map(({ name }) => name));
    this.#columns.set(table, columns);
    return columns;
  }
}
