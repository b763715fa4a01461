import { readFileSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { TableDefinition } from "../../../database/tables/table-definition.ts";
import { earlyVault, openVault } from "../../../database/vault/migrations/testing/open-vault.ts";
import { outlives, ownedBy, ROW_ID, TEXT } from "../../../database/vault/schema/columns.ts";
import {
  createBlockFts,
  createTable,
  createVaultIndexes,
  createVaultTables,
  createVaultViews,
} from "../../../database/vault/schema/create-vault-schema.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "../../../database/vault/schema/vault-schema-version.ts";
import { ADDED_TABLES } from "../../../database/vault/schema/vault-tables.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { DERIVED_FROM } from "../../augmentation/texts/derived-datasource.ts";
import { appendBlock, listBlocks } from "../../projects/documents/document-blocks.ts";
import { type DocumentRoot, findDocumentRoot } from "../../projects/documents/document-root.ts";
import { createProjectRows } from "../../projects/records/create-project-rows.ts";
import { countWrittenRecords } from "./count-written-records.ts";
import { LenientVaultReader } from "./lenient-vault-reader.ts";
import { RowCopier } from "./row-copier.ts";
import { takeOverFromOldDatabase } from "./take-over-from-old-database.ts";

const NOTES = { _id: 5, guid: "notes", datasource: 3, status: "active" };

/** An old vault with notes, and a new one into which they were loaded again. */
function openVaults(version: number) {
  const folder = tempFolder();
  const oldPath = join(folder, "old.db");
  const path = join(folder, "new.db");
  const old = earlyVault(version, oldPath);
  const fresh = openVault(path);
  createVaultTables(fresh);
  createVaultIndexes(fresh);
  createVaultViews(fresh);
  createBlockFts(fresh);
  for (const [vault, firstId] of [
    [old, 10],
    [fresh, 900],
  ] as const) {
    addRow(vault, "datasource", { _id: 3, name: "markdown" });
    addRow(vault, "datastore", NOTES);
    for (const [index, name] of ["kyoto", "osaka"].entries()) {
      addRow(vault, "block", { _id: firstId + index, datastore: 5, source_uid: name });
    }
  }
  const takeOver = () => {
    old.raw.close();
    return takeOverFromOldDatabase({ path, oldPath }).leftBehind;
  };
  return { old, oldPath, fresh, takeOver };
}

/** A project whose page has these paragraphs. */
function addProject(vault: QueryConnection, paragraphs: readonly string[]): number {
  const datasource = addRow(vault, "datasource", { name: "project-1" });
  const datastore = addRow(vault, "datastore", { datasource, name: "Moving [Internal]" });
  const root = addRow(vault, "block", { datastore, source_uid: "root", content: "" });
  for (const content of paragraphs) {
    addRow(vault, "block", { datastore, container: root, root_id: root, content });
  }
  return addRow(vault, "project", { name: "Moving", datastore_id: datastore });
}

const readAll = (vault: QueryConnection, table: string) =>
  vault.all(`SELECT * FROM ${table} ORDER BY rowid`).map((row) => ({ ...row }));

it.each([38, CURRENT_VAULT_SCHEMA_VERSION])(
  "hands on all that people wrote and marked in version %i",
  (version) => {
    const { old, fresh, takeOver } = openVaults(version);
    const project = addProject(old, ["Call the movers"]);
    addRow(old, "project_scope_rule", { project_id: project, target_id: "5" });
    const collection = addRow(old, "vault_collection", { name: "Best of" });
    addRow(old, "vault_collection_item", { collection_id: collection, block_source_uid: "kyoto" });
    addRow(old, "inbox_candidate", { status: "imported", datastore_guid: "notes" });
    addRow(old, "discovery_provenance", { ignored_at_ms: 7 });
    addRow(old, "link_preview_resource", { sha256: "c0ffee" });
    addRow(old, "link_preview", { id: "page", image_resource_sha256: "c0ffee" });
    const datasource = addRow(old, "datasource", { name: "Kestrune" });
    const summaries = addRow(old, "datastore", { datasource, name: "Derived texts" });
    const origin = { source_block_id: 10, source_uid: "kyoto" };
    const metadata = JSON.stringify({ augmentation: origin });
    addRow(old, "block", { datastore: summaries, content: "In short", metadata });
    addRow(old, "block", {
      datastore: old.get<{ id: number }>("SELECT datastore_id AS id FROM project")!.id,
      source_uid: "agent-workspace:plan.md",
      content: "---\ntags: [boxes]\n---",
      property_text: "local",
      metadata: '{"blockType":"frontmatter","parsed":{"tags":["boxes"]}}',
    });
    const [parent, tag] = ["Travel", "Japan"].map((name) => addRow(old, "tag", { name })) as [number, number];
    old.run("UPDATE tag SET parent_id = ? WHERE _id = ?", tag, parent);
    addRow(old, "tag_item_block", { tag_id: tag, block_id: 11 });
    addRow(old, "block_tag_tombstone", { tag_id: tag, datastore_id: 5, block_source_uid: "nara" });
    const tables = ["project", "project_scope_rule", "vault_collection", "vault_collection_item", "tag"];
    tables.push("inbox_candidate", "discovery_provenance", "link_preview", "block_tag_tombstone");
    const before = tables.map((table) => readAll(old, table));

    expect(takeOver()).toEqual([]);
    // Later versions have more columns.
    expect(tables.map((table) => readAll(fresh, table))).toMatchObject(before);
    const find = (word: string) => fresh.all("SELECT 1 FROM fts_block(?)", word).length;
    expect(["movers", "boxes", "tags", "local"].map(find)).toEqual([1, 1, 0, 0]);
    expect(fresh.all("SELECT tag_id, block_id FROM tag_item_block")).toEqual([
      { tag_id: tag, block_id: 901 },
    ]);
    expect(
      fresh.get(
        "SELECT metadata ->> '$.augmentation.source_block_id' AS id FROM block WHERE content = 'In short'",
      ),
    ).toEqual({ id: 900 });
    expect(fresh.all("PRAGMA foreign_key_check")).toEqual([]);
  },
);

/** By the reason, the tables that a rebuild doesn't copy. What people write must not be among them. */
const NOT_TAKEN_OVER: Readonly<Record<string, readonly string[]>> = {
  "come with the blocks and the notes of their sources": [
    "block_dates",
    "block_entry",
    "annotation_block_index",
    "annotation_mark_index",
    "datastore_metadata_keys",
    "datastore_metadata",
  ],
  "tell of what was done to the old database; deletions are added by the rebuild": [
    "event",
    "event_import",
    "event_update",
    "event_rewind",
    "event_delete",
    "event_reparse",
    "event_export",
    "event_rehydration",
    "import_quality",
  ],
  "are filled again by the next search or scan": [
    "project_scope_search_blocks",
    "discovery_scan",
    "discovery_finding",
  ],
  "are drawn from the blocks again": [
    "augmentation_jobs",
    "tempdb_registration",
    "tempdb_consumer_status",
    "canonical_entity",
    "entity_alias",
    "relation_assertion",
    "assertion_evidence",
    "merge_event",
    "canonicalization_suggestion",
  ],
  "have never been written to": ["schedule_type", "schedule_status", "schedule"],
};

/** One row in each table that has none, which refers to others where it can. */
function fillTables(vault: QueryConnection): void {
  vault.raw.pragma("ignore_check_constraints = ON");
  for (const table of listTables(vault)) {
    if (hasRows(vault, table)) continue;
    const columns = vault.all<{ name: string; type: string; isNeeded: number; isKey: number }>(
      `SELECT name, type, "notnull" AND dflt_value IS NULL AS isNeeded, pk > 0 AS isKey FROM pragma_table_info(?)`,
      table,
    );
    const references = vault.all<{ column: string; owner: string; key: string }>(
      `SELECT "from" AS "column", "table" AS owner, "to" AS "key" FROM pragma_foreign_key_list(?)`,
      table,
    );
    const values = columns.filter(({ isNeeded, isKey }) => isNeeded || isKey);
    const row = values.map(({ name, type }) => {
      const reference = references.find(({ column }) => column === name);
      if (!reference) return [name, type === "INTEGER" ? 1 : `${table}-${name}`];
      const { owner, key } = reference;
      return [name, vault.get<{ value: unknown }>(`SELECT "${key}" AS value FROM ${owner}`)!.value];
    });
    addRow(vault, table, Object.fromEntries(row));
  }
}

/** In the order in which they were created: each after those that it refers to. */
const listTables = (vault: QueryConnection) =>
  vault
    .all<{ name: string }>(
      `SELECT name FROM pragma_table_list JOIN sqlite_schema USING (name)
       WHERE pragma_table_list.type = 'table' AND name NOT LIKE 'sqlite_%' ORDER BY sqlite_schema.rowid`,
    )
    .map(({ name }) => name);

const hasRows = (vault: QueryConnection, table: string) =>
  vault.get(`SELECT 1 FROM ${table} LIMIT 1`) !== undefined;

it("brings along every table in which people write", () => {
  const { old, fresh, takeOver } = openVaults(CURRENT_VAULT_SCHEMA_VERSION);
  fillTables(old);
  expect(takeOver()).toEqual([]);
  const lost = listTables(fresh).filter((table) => !hasRows(fresh, table));
  const advice =
    "A rebuilt vault lacks the rows of a table. If people write them, say so by `written` in ADDED_TABLES " +
    "(database/vault/schema/vault-tables.ts), otherwise say here how they come back";
  expect(lost.sort(), advice).toEqual(Object.values(NOT_TAKEN_OVER).flat().sort());
});

it.each(ADDED_TABLES.filter(({ written }) => written.length > 0))(
  "can say that $description stayed behind",
  ({ tables }) => {
    const { old, oldPath } = openVaults(CURRENT_VAULT_SCHEMA_VERSION);
    fillTables(old);
    const before = countWrittenRecords(oldPath);
    for (const { name } of tables.toReversed()) old.run(`DELETE FROM ${name}`);
    expect(countWrittenRecords(oldPath)).not.toEqual(before);
  },
);

it("finds the blocks again to which the rows of a table refer", () => {
  const { old, oldPath, fresh } = openVaults(CURRENT_VAULT_SCHEMA_VERSION);
  const mark: TableDefinition = {
    name: "table_of_test",
    columns: { _id: ROW_ID, block: ownedBy("block"), seen_with: outlives("block"), note: TEXT },
  };
  for (const vault of [old, fresh]) createTable(vault, mark);
  const lost = addRow(old, "block", { datastore: 5, source_uid: "lost" });
  addRow(old, "table_of_test", { block: 11, seen_with: lost, note: "By train" });
  addRow(old, "table_of_test", { block: 10, seen_with: 11, note: "In spring" });
  addRow(old, "table_of_test", { block: lost, note: "Gone" });
  old.raw.close();

  const reader = LenientVaultReader.open(oldPath)!;
  onTestFinished(() => reader.close());
  new RowCopier(fresh, reader).copyTableOfBlocks(mark);
  expect(readAll(fresh, "table_of_test")).toEqual([
    { _id: 1, block: 901, seen_with: null, note: "By train" },
    { _id: 2, block: 900, seen_with: 901, note: "In spring" },
  ]);
});

it.each([
  [8, "project_member"],
  [12, "project_member_deprecated"],
])("knows the members of projects in version %i", (version, table) => {
  const { old, fresh, takeOver } = openVaults(version);
  const project = addProject(old, ["Call the movers"]);
  addRow(old, table, { project_id: project, member_type: "datastore", member_id: "5" });
  if (version >= 9) {
    const rule = { project_id: project, rule_type: "datastore", action: "include", target_id: "5" };
    addRow(old, "project_scope_rule", rule);
  }
  expect(takeOver()).toEqual([]);
  expect(fresh.all("SELECT member_id FROM project_member")).toEqual([{ member_id: "5" }]);
  expect(fresh.all("SELECT rule_type, action, target_id FROM project_scope_rule")).toEqual([
    { rule_type: "datastore", action: "include", target_id: "5" },
  ]);
  expect(fresh.all("SELECT content FROM block WHERE content LIKE 'Call%'")).toHaveLength(1);
});

it("passes over damaged pages, and says what was on them", () => {
  const { old, oldPath, fresh, takeOver } = openVaults(CURRENT_VAULT_SCHEMA_VERSION);
  const paragraphs = Array.from({ length: 60 }, (_, index) => `Paragraph ${index}. `.padEnd(900, "x"));
  addProject(old, paragraphs);
  for (let index = 0; index < 300; index += 1)
    addRow(old, "tag", { description: `Tag ${index}. `.padEnd(100, "x") });
  for (const text of [paragraphs[0], paragraphs[30]]) {
    const block = old.get<{ id: number }>("SELECT _id AS id FROM block WHERE content = ?", text);
    addRow(old, "tag_item_block", { tag_id: 1, block_id: block!.id });
  }
  old.raw.close();
  const file = readFileSync(oldPath);
  for (const text of ["Paragraph 30. ", "Tag 150. "]) {
    const page = file.indexOf(text) & -4096;
    file.fill(7, page, page + 4096);
  }
  writeFileSync(oldPath, file);

  const leftBehind = takeOver()!;
  expect(leftBehind.map(({ record }) => record)).toEqual(["paragraphs", "tags", "tagsOfEntries"]);
  expect(leftBehind.at(-1)!.count).toBe(1);
  const kept = fresh.all<{ content: string }>("SELECT content FROM block WHERE container IS NOT NULL");
  expect(kept.length).toBeGreaterThan(50);
  expect(kept.length + leftBehind[0]!.count!).toBe(60);
  expect(kept.at(-1)?.content).toBe(paragraphs.at(-1));
  expect(fresh.get<{ count: number }>("SELECT count(*) AS count FROM tag")!.count).toBeGreaterThan(250);
});

it("reads a file that lacks its end, and projects that have lost their own table", () => {
  const { old, oldPath, fresh, takeOver } = openVaults(CURRENT_VAULT_SCHEMA_VERSION);
  const { rootUid, rootBlockId, datastoreId } = findDocumentRoot(
    old,
    createProjectRows(old, { name: "Moving" }),
  ) as DocumentRoot;
  appendBlock(old, { rootUid, rootBlockId, datastoreId }, { content: "Call the movers" });
  old.raw.pragma("foreign_keys = OFF");
  old.run("DROP TABLE project");
  for (let index = 0; index < 300; index += 1) addRow(old, "tag", { description: "".padEnd(100, "x") });
  old.raw.close();
  truncateSync(oldPath, statSync(oldPath).size - 5 * 4096);

  expect(takeOver()?.map(({ record }) => record)).toEqual(["tags"]);
  const project = fresh.get<{ id: number; name: string }>("SELECT _id AS id, name FROM project");
  expect(project?.name).toBe("Moving");
  const documents = listBlocks(fresh, findDocumentRoot(fresh, project!.id) as DocumentRoot);
  expect(documents.map(({ content }) => content)).toEqual(["Call the movers"]);
});

it("says that nothing can be read in a file that is no database", () => {
  const { oldPath, takeOver } = openVaults(CURRENT_VAULT_SCHEMA_VERSION);
  writeFileSync(oldPath, "no database any more ".repeat(500));
  expect(takeOver()).toBe(null);
});

it("brings back what was written in a project of which other rows are lost", () => {
  const { old, fresh, takeOver } = openVaults(CURRENT_VAULT_SCHEMA_VERSION);
  const project = createProjectRows(old, { name: "Moving" });
  const { rootUid, rootBlockId, datastoreId } = findDocumentRoot(old, project) as DocumentRoot;
  appendBlock(old, { rootUid, rootBlockId, datastoreId }, { content: "Call the movers" });
  old.raw.pragma("foreign_keys = OFF");
  old.run("DELETE FROM block WHERE _id = ?", rootBlockId);
  for (const table of ["datastore", "datasource", "datastore_metadata"]) old.run(`DELETE FROM ${table}`);

  takeOver();
  const root = findDocumentRoot(fresh, project) as DocumentRoot;
  expect(listBlocks(fresh, root).map(({ content }) => content)).toEqual(["Call the movers"]);
  expect(fresh.all("PRAGMA foreign_key_check")).toEqual([]);
});

it("keeps texts from the AI that came from closed sources, and names no other block as their origin", () => {
  const { old, fresh, takeOver } = openVaults(CURRENT_VAULT_SCHEMA_VERSION);
  const diary = { ...NOTES, _id: 6, guid: "diary", ai_access: "denied" };
  for (const vault of [old, fresh]) addRow(vault, "datastore", diary);
  const entry = addRow(old, "block", { datastore: 6, source_uid: "lost entry" });
  const datasource = addRow(old, "datasource", { name: "Kestrune" });
  const texts = addRow(old, "datastore", { datasource, name: "Derived texts" });
  const keep = (content: string, source_block_id: number) =>
    addRow(old, "block", {
      datastore: texts,
      content,
      metadata: JSON.stringify({ augmentation: { source_block_id } }),
    });
  const sum = keep("Sum of the entry", entry);
  const translation = keep("Its translation", sum);
  keep("Sum of a lost note", 1_000);
  keep("Sum of Kyoto", 10);
  addRow(old, "tag_item_block", { tag_id: addRow(old, "tag", {}), block_id: sum });

  expect(takeOver()).toEqual([]);
  expect(fresh.all("SELECT block_id AS id FROM tag_item_block")).toEqual([{ id: sum }]);
  const kept = fresh.all(`
    SELECT content, ${DERIVED_FROM} AS origin, ai_access AS access FROM block
    JOIN datastore ON datastore._id = datastore WHERE datasource = ${datasource} ORDER BY block._id`);
  expect(kept).toEqual([
    { content: "Sum of the entry", origin: null, access: "denied" },
    { content: "Its translation", origin: translation - 1, access: "denied" },
    { content: "Sum of a lost note", origin: null, access: "allowed" },
    { content: "Sum of Kyoto", origin: 900, access: "allowed" },
  ]);
});
