import { DERIVED_DATASOURCE } from "../../../../../shared/augmentation/derived-sources.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { RULES_FROM_MEMBERS } from "../../../database/vault/migrations/steps/organisation-steps.ts";
import { ADDED_TABLES } from "../../../database/vault/schema/vault-tables.ts";
import { FORMER_BLOCKS } from "../../../features/import-v2/blocks/delete-block.ts";
import { describeProjectDatastore } from "../../projects/records/create-project-rows.ts";
import type { LenientVaultReader, VaultRow } from "./lenient-vault-reader.ts";
import { readSettings } from "./read-old-sources.ts";
import { removeLooseRows } from "./remove-loose-rows.ts";
import { renewOrigins } from "./renew-origins.ts";
import type { DatastoreCopy, RowCopier } from "./row-copier.ts";

/**
 * Each after those that it refers to. None of them refers to blocks by their numbers. Saved searches run again. Later
 * tables say in `ADDED_TABLES` what people write in them.
 */
const COPIED_TABLES = [
  "tag",
  "tag_item_datastore",
  "project",
  "project_member",
  "project_scope_rule",
  "discovery_provenance",
  "link_preview_resource",
  "link_preview",
  "inbox_candidate",
] as const;

const WRITTEN_TABLES = ADDED_TABLES.flatMap(({ written, tables }) => (written.length > 0 ? tables : []));

/** As old vaults call them that were upgraded. */
const FORMER_NAMES: Readonly<Record<string, string>> = { project_member: "project_member_deprecated" };

interface ProjectRow {
  readonly guid: string;
  readonly name: string;
  readonly datastoreId: number;
  readonly ctime: number;
}

const SELECT_PROJECTS = "SELECT guid, name, datastore_id AS datastoreId, ctime FROM project";
/** By its datastore, where its own row is lost. */
const ADD_PROJECT = `
  INSERT OR IGNORE INTO project (guid, name, datastore_id, ctime, mtime)
  SELECT replace(@source_uri, 'project://', ''), replace(@name, ' [Internal]', ''), @_id, @ctime, @mtime
  WHERE NOT EXISTS (SELECT 1 FROM project WHERE datastore_id = @_id)`;
const RESTORE_TAGS = `
  INSERT OR IGNORE INTO tag_item_block (tag_id, block_id, added_at, source, metadata)
  SELECT stone.tag_id, block._id, stone.added_at, stone.source, stone.metadata FROM block_tag_tombstone AS stone
  CROSS JOIN block ON block.source_uid = stone.block_source_uid AND block.datastore = stone.datastore_id`;
const FORGET_RESTORED_TAGS = `
  DELETE FROM block_tag_tombstone WHERE EXISTS (
    SELECT 1 FROM block WHERE source_uid = block_source_uid AND datastore = datastore_id)`;

const FORGET_NUMBERS = `
  UPDATE block_tag_tombstone SET metadata = nullif(json_remove(metadata, '${FORMER_BLOCKS}'), '{}')
  WHERE metadata ->> '${FORMER_BLOCKS}' IS NOT NULL`;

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
    for (const datastore of this.#listDatastores()) {
      if (datastore.row.status !== "deleting") this.#copier.copyDatastore(datastore);
    }
    for (const table of WRITTEN_TABLES) this.#copier.copyTableOfBlocks(table);
    this.#copyTagsOfBlocks();
    // Moves texts to another datastore, where the rows above would not have found them.
    renewOrigins(this.#copier);
    const added = WRITTEN_TABLES.map(({ name }) => name);
    removeLooseRows(this.#vault, [...COPIED_TABLES, ...added, "tag_item_block", "block_tag_tombstone"]);
  }

  #copyTable(table: string): void {
    const formerName = FORMER_NAMES[table];
    this.#copier.copyTable(table, formerName && !this.#old.hasTable(table) ? formerName : table);
  }

  /** Those with what is written in projects, also where only part of the rows can be read, and with the texts that were kept. */
  *#listDatastores(): Iterable<DatastoreCopy> {
    const datasources = this.#readById<DatastoreCopy["datasource"]>("datasource");
    const datastores = this.#readById<DatastoreCopy["row"]>("datastore");
    const settings = readSettings(this.#old);
    for (const row of datastores.values()) {
      if (row.source_domain === "project") this.#vault.run(ADD_PROJECT, row);
    }
    for (const { datastoreId: id, ...project } of this.#vault.all<ProjectRow>(SELECT_PROJECTS)) {
      const described = describeProjectDatastore(project);
      const row = datastores.get(id) ?? { ...described.datastore, _id: id };
      const datasource = datasources.get(row.datasource) ?? described.datasource;
      yield { row, datasource, settings: { ...described.settings, ...settings.get(id) } };
    }
    for (const row of datastores.values()) {
      const datasource = datasources.get(row.datasource);
      if (datasource?.name !== DERIVED_DATASOURCE) continue;
      yield { row, datasource, settings: settings.get(row._id) ?? {} };
    }
  }

  #readById<Row extends VaultRow>(table: string): ReadonlyMap<unknown, Row> {
    return new Map([...this.#old.readRows<Row>(table)].map((row) => [row._id, row]));
  }

  #copyTagsOfBlocks(): void {
    const now = Date.now();
    for (const { block_id: id, ...row } of this.#old.readRows<{ block_id: number }>("tag_item_block")) {
      const block = this.#old.findBlock(id);
      if (!block) continue;
      const identity = { datastore_id: block.datastore, block_source_uid: block.source_uid };
      this.#copier.insert("block_tag_tombstone", { ...row, ...identity, tombstoned_at: now });
    }
    this.#vault.run(RESTORE_TAGS);
    this.#vault.run(FORGET_RESTORED_TAGS);
    // Those of blocks that were gone before.
    this.#copyTable("block_tag_tombstone");
    this.#vault.run(FORGET_NUMBERS);
  }
}
