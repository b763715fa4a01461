/*
 * Checks the schema of a vault by what a real database does with it: cascading deletes, unique
 * indexes, the text index, the navigation indexes and the views. Each test makes its own vault
 * with `tempVault` and fills it through `addRow`, naming only the columns that matter to it. Since
 * every vault starts without the rows that a test counts on, some tests refer to the first rows of
 * a lookup table by the ids 1 and 2.
 */
import { expect, it } from "vitest";
import { addRow, tempVault } from "../testing/temp-vault.ts";
import { BOOKMARK_CONDITION, NAVIGATION_CONDITION } from "./vault-indexes.ts";

/**
 * The three places of `shape` that `NAVIGATION_CONDITION` compares one by one.
 */
const FOLDER = JSON.stringify({ shape: ["structural", "container", "folder"] });

it("removes with a datasource all that was imported from it, but not the record of what happened", () => {
  const vault = tempVault();
  const datasource = addRow(vault, "datasource", { name: "mail" });
  const datastore = addRow(vault, "datastore", { datasource, guid: "store-1" });
  const root = addRow(vault, "block", { datastore });
  const child = addRow(vault, "block", { datastore, container: root, root_id: root });
  const tag = addRow(vault, "tag", {});
  // Relations refer to the entity's text id, not to what `addRow` returns, so the expression ends
  // in "ann".
  const entity = addRow(vault, "canonical_entity", { id: "ann" }) && "ann";
  addRow(vault, "relation_assertion", { id: "a1", subject_entity_id: entity, object_entity_id: entity });
  addRow(vault, "assertion_evidence", { assertion_id: "a1", block_id: child, evidence_kind: "field" });
  addRow(vault, "block_date_types", { type: "sent" });
  addRow(vault, "block_dates", { block: child, type: 1 });
  addRow(vault, "annotation_block_types", { type: "heading" });
  addRow(vault, "annotation_block_index", { block: child });
  addRow(vault, "tag_item_block", { tag_id: tag, block_id: child });
  addRow(vault, "datastore_metadata_keys", { key: "icon" });
  addRow(vault, "datastore_metadata", { datastore });
  const event = addRow(vault, "event", { type: 1 });
  addRow(vault, "event_import", { event_id: event, datastore, datastore_guid: "store-1" });

  // Only the topmost rows are deleted; everything else has to follow through foreign keys.
  vault.run("DELETE FROM datasource");

  const emptied = [
    "datastore",
    "block",
    "block_dates",
    "annotation_block_index",
    "tag_item_block",
    "datastore_metadata",
    "assertion_evidence",
  ];
  for (const table of emptied) expect(vault.all(`SELECT * FROM ${table}`), table).toEqual([]);
  const importEvents = "SELECT datastore, datastore_guid FROM event_import";
  // The reference to the datastore is cleared, but the guid beside it still tells which one was
  // imported.
  expect(vault.all(importEvents)).toEqual([{ datastore: null, datastore_guid: "store-1" }]);
  // The relation loses its evidence with the block but stays, since both its ends are entities,
  // which do not hang on a datasource.
  expect(vault.all("SELECT id FROM relation_assertion")).toEqual([{ id: "a1" }]);

  vault.run("DELETE FROM event");
  expect(vault.all(importEvents)).toEqual([]);
});

it.each([
  ["event_import", { datastore_guid: "a", event_sequence: 1 }, { event_sequence: null }],
  ["event_rewind", { datastore_guid: "a", event_sequence: 1 }, { event_sequence: null }],
  [
    "augmentation_jobs",
    { augmentation_type: "embedding", datastore_guid: "a", status: "paused" },
    { status: "failed" },
  ],
  ["tag", { name: "Travel", parent_id: 1 }, { parent_id: null }],
  ["canonical_entity", { entity_kind: "Person", label_hash: "h" }, { label_hash: null }],
  ["canonical_entity", { entity_kind: "Person", canonical_key: "k" }, { canonical_key: null }],
])("admits one row of %s with %j, but any number with %j", (table, values, harmless) => {
  const vault = tempVault();
  // Being the first tag, this gets the id 1, which the case for `tag` names as its parent.
  addRow(vault, "tag", { name: "Root" });
  let count = 0;
  const add = (change: object = {}) => {
    // A new id for each row makes sure that a failure comes from the index under test and not from
    // the primary key.
    count += 1;
    const keys: Record<string, object> = {
      augmentation_jobs: { job_id: `job-${count}` },
      canonical_entity: { id: `entity-${count}` },
      tag: {},
    };
    // Tables without an entry above are event tables, whose rows need an event of their own to
    // refer to.
    const key = keys[table] ?? { event_id: addRow(vault, "event", { type: 1 }) };
    // The order matters: `change` comes last so that its null or other status replaces the value
    // that collides.
    addRow(vault, table, { ...key, ...values, ...change });
  };
  add();
  expect(() => add()).toThrow("UNIQUE constraint failed");
  add(harmless);
  // The second harmless row shows that such rows do not collide with each other either, not just
  // with the first row.
  add(harmless);
});

it("finds blocks by their current text", () => {
  const vault = tempVault();
  const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
  const id = addRow(vault, "block", { datastore, content: "A walk in Lisbon", property_text: "Ann Example" });
  const found = (text: string) =>
    vault.all<{ rowid: number }>("SELECT rowid FROM fts_block WHERE fts_block MATCH ?", text).length === 1;
  // "lisb" is only a part of "Lisbon", so the index has to match within words.
  expect([found("lisb"), found("example")]).toEqual([true, true]);

  vault.run("UPDATE block SET content = 'A walk in Porto', mtime = 2 WHERE _id = ?", id);
  // This update leaves the text alone, and the block must still be found exactly once afterwards.
  vault.run("UPDATE block SET mtime = 3 WHERE _id = ?", id);
  expect([found("lisbon"), found("porto"), found("example")]).toEqual([false, true, true]);

  vault.run("DELETE FROM block");
  expect(found("porto")).toBe(false);
  // With rank 1, FTS5 also compares the index with the content it was built from, and throws if
  // they differ. That reveals leftovers which a search would not show.
  vault.run("INSERT INTO fts_block(fts_block, rank) VALUES ('integrity-check', 1)");
});

it("finds markup by what one reads in it", () => {
  const vault = tempVault();
  const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
  const find = (text: string) =>
    vault.all("SELECT rowid FROM fts_block WHERE fts_block MATCH ?", text).length;
  // The tag inside the word splits it in `content`, so "plums" can only be found through
  // `searched_text`.
  addRow(vault, "block", { datastore, content: "<div>Pl<b>ums</b></div>", searched_text: "Plums" });
  expect(["plums", "div"].map(find)).toEqual([1, 0]);

  vault.run("UPDATE block SET searched_text = 'Figs'");
  expect(["plums", "figs"].map(find)).toEqual([0, 1]);
  // Without a searched text the content counts again, so "div" is now found.
  vault.run("UPDATE block SET searched_text = NULL");
  expect(["figs", "div"].map(find)).toEqual([0, 1]);
  vault.run("INSERT INTO fts_block(fts_block, rank) VALUES ('integrity-check', 1)");
});

it("lists the navigation tree and bookmarks without reading other blocks", () => {
  const vault = tempVault();
  const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
  const add = (source_uid: string, values: object) =>
    addRow(vault, "block", { datastore, source_uid, ...values });
  const container = add("root", { is_boundary: 1 });
  add("entry", { container, is_boundary: 1, is_entry: 1 });
  add("folder", { container, is_boundary: 1, metadata: FOLDER });
  add("paragraph", { container });
  // Invalid JSON must neither break the insert nor the query: `json_valid` is checked before
  // anything is extracted.
  add("broken", { container, is_boundary: 1, metadata: "{" });
  add("link", { container, is_boundary: 1, metadata: '{"entity":{"type":"Bookmark"}}' });
  // INDEXED BY makes SQLite fail instead of scanning the table when the condition does not match
  // that of the index, so the test also guards their wording.
  const listed = (index: string, condition: string) =>
    vault
      .all<{ source_uid: string }>(
        `SELECT source_uid FROM block INDEXED BY ${index} WHERE datastore = ? AND ${condition} ORDER BY _id`,
        datastore,
      )
      .map((row) => row.source_uid);
  // "link" is a boundary too, but it lies in a container and is neither an entry nor a folder.
  expect(listed("idx_block_nav_tree", NAVIGATION_CONDITION)).toEqual(["root", "entry", "folder"]);
  expect(listed("idx_block_bookmark", BOOKMARK_CONDITION)).toEqual(["link"]);
});

it("resolves a project's rules to datastores, and hides from it what is denied to the AI", () => {
  const vault = tempVault();
  const mail = addRow(vault, "datasource", {});
  const files = addRow(vault, "datasource", { ai_access: "denied" });
  // The project's own datastore belongs to the denied datasource, and yet it stays in scope
  // throughout.
  const own = addRow(vault, "datastore", { datasource: files });
  const [inbox, archive, secret] = ["allowed", "allowed", "denied"].map((ai_access) =>
    addRow(vault, "datastore", { datasource: mail, ai_access }),
  );
  const folder = addRow(vault, "datastore", { datasource: files });
  const project_id = addRow(vault, "project", { datastore_id: own });
  const rule = (rule_type: string, action: string, target?: number) =>
    addRow(vault, "project_scope_rule", { project_id, rule_type, action, target_id: String(target) });
  const scope = () =>
    vault
      .all<{ id: number }>("SELECT datastore_id AS id FROM v_project_scope_datastores ORDER BY id")
      .map(({ id }) => id);

  expect(scope()).toEqual([own]);
  rule("datasource", "include", mail);
  rule("datastore", "include", inbox);
  rule("datastore", "include", folder);
  rule("saved_search", "include", secret);
  // The rule for the mail datasource brings in `inbox` and `archive`, and `inbox` appears once
  // despite its second rule. `secret` is denied itself, and `folder` through its datasource.
  expect(scope()).toEqual([own, inbox, archive]);
  rule("datastore", "exclude", archive);
  expect(scope()).toEqual([own, inbox]);
  rule("datasource", "exclude", mail);
  // Excluding the datasource also removes `inbox`, although a rule of its own includes it:
  // exclusion wins over inclusion at either level.
  expect(scope()).toEqual([own]);
});

it("sums datastores and annotations up", () => {
  const vault = tempVault();
  const datasource = addRow(vault, "datasource", {});
  const filled = addRow(vault, "datastore", { datasource });
  const empty = addRow(vault, "datastore", { datasource });
  const container = addRow(vault, "block", { datastore: filled, content: "four" });
  const child = addRow(vault, "block", { datastore: filled, content: "ab", container, root_id: container });
  for (const type of ["bold", "link"]) addRow(vault, "annotation_mark_types", { type });
  // The types got the ids 1 and 2 in the order of the line above, so the child has one bold mark
  // and two links.
  for (const type of [1, 2, 2]) addRow(vault, "annotation_mark_index", { block: child, type });

  const summary = "SELECT _id, root_block_count, total_block_count, total_characters FROM datastore_summary";
  // "four" and "ab" make 4 + 2 = 6 characters. The empty datastore must be listed with zeros, not
  // be missing or have nulls.
  expect(vault.all(summary)).toEqual([
    { _id: filled, root_block_count: 1, total_block_count: 2, total_characters: 6 },
    { _id: empty, root_block_count: 0, total_block_count: 0, total_characters: 0 },
  ]);
  expect(vault.all("SELECT * FROM mark_type_counts")).toEqual([
    { block: child, type: "bold", mark_type_count: 1 },
    { block: child, type: "link", mark_type_count: 2 },
  ]);
  expect(vault.all("SELECT hierarchy_type FROM block_hierarchy")).toEqual([
    { hierarchy_type: "root" },
    { hierarchy_type: "descendant" },
  ]);
  const annotations = "SELECT annotation_block_count AS blocks, annotation_mark_count AS marks";
  // The container has no annotations but still gets a row; the child's three marks are 1 + 2.
  expect(vault.all(`${annotations} FROM block_annotation_summary`)).toEqual([
    { blocks: 0, marks: 0 },
    { blocks: 0, marks: 3 },
  ]);
});
