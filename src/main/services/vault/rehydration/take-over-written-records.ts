import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { RULES_FROM_MEMBERS } from "../../../database/vault/migrations/steps/organisation-steps.ts";
import { parseRecord } from "../../../libs/parse-record.ts";
import { DERIVED_DATASOURCE } from "../../augmentation/texts/derived-datasource.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../datastore/datastore-metadata-kv.ts";
import type { LenientVaultReader } from "./lenient-vault-reader.ts";
import { removeLooseRows } from "./remove-loose-rows.ts";
import type { RowCopier } from "./row-copier.ts";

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

/** Copies what people have written and marked, which no import brings back. */
export function takeOverWrittenRecords(copier: RowCopier): void {
  new WrittenRecords(copier).takeOver();
}

class WrittenRecords {
  readonly #copier: RowCopier;
  readonly #vault: QueryConnection;
  readonly #old: LenientVaultReader;

  constructor(copier: RowCopier) {
    this.#copier = copier;
    this.#vault = copier.vault;
    this.#old = copier.old;
  }

  takeOver(): void {
    for (const table of COPIED_TABLES) this.#copyTable(table);
    if (!this.#old.hasTable("project_scope_rule")) this.#vault.run(RULES_FROM_MEMBERS);
    for (const datastoreId of this.#copyDatastores()) {
      this.#copier.copyBlocks(datastoreId, ({ metadata }) => ({ metadata: this.#renewOrigin(metadata) }));
    }
    this.#copyTagsOfBlocks();
    removeLooseRows(this.#vault, [...COPIED_TABLES, "tag_item_block", "block_tag_tombstone"]);
  }

  #copyTable(table: string): void {
    const formerName = FORMER_NAMES[table];
    this.#copier.copyTable(table, formerName && !this.#old.hasTable(table) ? formerName : table);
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
      this.#copier.insert("datasource", datasource);
      // One that was imported is there already.
      if (this.#copier.insert("datastore", row)) copied.push(row._id);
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
      this.#copier.insert("block_tag_tombstone", { ...row, ...identity, tombstoned_at: now });
    }
    this.#vault.run(RESTORE_TAGS);
    this.#vault.run(FORGET_RESTORED_TAGS);
    // Those of blocks that were gone before.
    this.#copyTable("block_tag_tombstone");
  }

  #findOldBlock(id: number): PlacedBlock | undefined {
    return this.#old.findRow<PlacedBlock>("block", id, ["source_uid", "datastore"]);
  }
}
