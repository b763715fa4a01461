/*
 * Checks what single migrations do to rows that are already there. A test builds a vault one
 * version behind, fills it with rows for the cases that the step must tell apart, runs just that
 * step and reads the tables again. The rows refer to the datastore with `_id` 1 and guid "mail"
 * that the vault starts with, and to others that a test adds or leaves out on purpose.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { QueryConnection } from "../../connection/query-connection.ts";
import { addRow } from "../testing/temp-vault.ts";
import { createWorkerDatabaseApiShim } from "./migrate-vault-batch.ts";
import { runVaultMigrationSteps } from "./run-vault-migration-steps.ts";
import { earlyVault } from "./testing/open-vault.ts";

beforeEach(() => {
  vi.spyOn(console, "info").mockImplementation(() => {});
});

/** A vault right before this version, with one datastore. */
function vaultBefore(version: number): QueryConnection {
  // For version 7 this is a vault of version 6, so that the step under test is the next one due.
  const vault = earlyVault(version - 1);
  addRow(vault, "datasource", { _id: 1 });
  addRow(vault, "datastore", { _id: 1, guid: "mail", datasource: 1 });
  return vault;
}

async function migrateTo(version: number, vault: QueryConnection): Promise<void> {
  // The vault id can be empty because the shim gives the same connection for whatever name is
  // asked.
  const result = await runVaultMigrationSteps(createWorkerDatabaseApiShim(vault), "", version);
  expect(result).toMatchObject({ success: true, migrationsApplied: [version] });
}

function addBlock(vault: QueryConnection, values: Record<string, unknown> = {}): number {
  return addRow(vault, "block", { datastore: 1, ...values });
}

function addImport(vault: QueryConnection, values: Record<string, unknown>): void {
  // The event's own row comes first, since its id links the import to it.
  addRow(vault, "event_import", { event_id: addRow(vault, "event", { type: 1 }), ...values });
}

describe("version 7", () => {
  it("names the datastore of each event and lets go of datastores that are gone", async () => {
    const vault = vaultBefore(7);
    // Otherwise an import could not name datastore 99, which has no row. After the step it looks
    // like the import that never had a datastore.
    vault.raw.pragma("foreign_keys = OFF");
    for (const datastore of [1, 99, null]) addImport(vault, { datastore });

    await migrateTo(7, vault);

    expect(vault.all("SELECT datastore, datastore_guid FROM event_import")).toEqual([
      { datastore: 1, datastore_guid: "mail" },
      { datastore: null, datastore_guid: "" },
      { datastore: null, datastore_guid: "" },
    ]);
  });
});

describe("version 8", () => {
  it("never gives the id of a deleted block again", async () => {
    const vault = vaultBefore(8);
    const last = addBlock(vault);
    // Deleted before the step, so the highest id can no longer be read from the rows of `block`.
    // Without AUTOINCREMENT, SQLite would begin at 1 again in an empty table.
    vault.run("DELETE FROM block");
    await migrateTo(8, vault);
    expect(addBlock(vault)).toBe(last + 1);
  });
});

describe("version 9", () => {
  it("turns datastores and searches of a project into rules", async () => {
    const vault = vaultBefore(9);
    addRow(vault, "project", { _id: 1, datastore_id: 1 });
    for (const member_type of ["datastore", "search", "block"]) {
      addRow(vault, "project_member", { project_id: 1, member_type, member_id: "7", added_at: 5 });
    }

    await migrateTo(9, vault);

    const rule = { project_id: 1, action: "include", target_id: "7", priority: 0, created_at: 5 };
    // Three members give two rules: the one of type "block" gets none, and an extra rule would
    // fail the match, which also compares the length. All three members stay in the renamed table.
    expect(vault.all("SELECT * FROM project_scope_rule")).toMatchObject([
      { ...rule, rule_type: "datastore" },
      { ...rule, rule_type: "saved_search" },
    ]);
    expect(vault.all("SELECT * FROM project_member_deprecated")).toHaveLength(3);
  });
});

describe("version 14", () => {
  it("marks what a person browses as entries", async () => {
    const vault = vaultBefore(14);
    const folder = addBlock(vault, {
      content: "folder",
      is_boundary: 1,
      metadata: '{"entity":{"type":"File"}}',
    });
    // Content, entity and columns that differ from the usual ones. Most cases have a close
    // neighbour that differs in one respect: the mail and its part in `is_boundary`, the two notes
    // in the subtype, the two plain texts in the container.
    const blocks: [string, { type: string; subtype?: string } | null, Record<string, unknown>?][] = [
      ["mail", { type: "Email" }],
      ["part of a mail", { type: "Email" }, { is_boundary: 0 }],
      ["note", { type: "Note" }],
      ["agent's note", { type: "Note", subtype: "a-Claude-Project-file" }],
      ["tool's answer", { type: "Document", subtype: "tool-result" }],
      ["person", { type: "Contact", subtype: "person" }],
      ["message", { type: "Message" }],
      ["plain text", null],
      ["plain text in a folder", null, { container: folder }],
    ];
    for (const [content, entity, values] of blocks) {
      const metadata = entity && JSON.stringify({ entity });
      addBlock(vault, { content, is_boundary: 1, metadata, ...values });
    }

    await migrateTo(14, vault);

    const entries = vault.all<{ content: string }>(
      "SELECT content FROM block WHERE is_entry = 1 ORDER BY _id",
    );
    // The folder itself is a boundary too, but a File is no entry.
    expect(entries.map(({ content }) => content)).toEqual(["mail", "note", "person", "plain text"]);
  });
});

describe("a datastore's value that was stored twice", () => {
  it.each([
    { version: 16, kept: "first" },
    { version: 23, kept: "last" },
  ])("stays as it was stored $kept in version $version", async ({ version, kept }) => {
    const vault = vaultBefore(version);
    // The index would refuse the second value for the same datastore and key. Not every early
    // version has it, hence IF EXISTS.
    vault.run("DROP INDEX IF EXISTS idx_datastore_metadata_pk");
    addRow(vault, "datastore_metadata_keys", { _id: 1 });
    for (const value of ["first", "middle", "last"]) {
      addRow(vault, "datastore_metadata", { datastore: 1, key: 1, value });
    }

    await migrateTo(version, vault);

    expect(vault.all("SELECT value FROM datastore_metadata")).toEqual([{ value: kept }]);
    // The step must also leave the table unable to take such a pair again.
    expect(() => addRow(vault, "datastore_metadata", { datastore: 1, key: 1 })).toThrow("UNIQUE");
  });
});

describe("version 18", () => {
  it("accepts jobs for the entity graph beside the earlier ones", async () => {
    const vault = vaultBefore(18);
    const job = { status: "completed", source_type: "import" };
    const projection = { ...job, job_id: "new", augmentation_type: "graph_projection" };
    addRow(vault, "augmentation_jobs", { ...job, job_id: "old", augmentation_type: "embedding" });
    // Shows that the old table refuses the new type, so that its acceptance below is due to the
    // step.
    expect(() => addRow(vault, "augmentation_jobs", projection)).toThrow("CHECK");

    await migrateTo(18, vault);

    addRow(vault, "augmentation_jobs", projection);
    expect(vault.all("SELECT job_id FROM augmentation_jobs ORDER BY rowid")).toEqual([
      { job_id: "old" },
      { job_id: "new" },
    ]);
  });

  it("finds the jobs where an earlier attempt left them", async () => {
    const vault = vaultBefore(18);
    const job = { job_id: "old", augmentation_type: "embedding", status: "completed", source_type: "import" };
    addRow(vault, "augmentation_jobs", job);
    // Now there is no table of the usual name, and the step has to fetch the rows from the one
    // that was set aside.
    vault.run("ALTER TABLE augmentation_jobs RENAME TO augmentation_jobs_pre_v18");
    await migrateTo(18, vault);
    expect(vault.all("SELECT job_id FROM augmentation_jobs")).toEqual([{ job_id: "old" }]);
  });
});

describe("version 32", () => {
  const pathOf = (sequence: string) => `vault://v/datastores/mail/events/${sequence}/metadata.json`;

  it("numbers the last event of each package, and the oldest without one by the only quality report", async () => {
    const vault = vaultBefore(32);
    // `sequence` is the expected result and is not stored. Of the two imports of package 12 only
    // the later gets the number. "12abc" is no number, so that import counts as the oldest of
    // "mail" without one and gets 4 from the only report; the next has to go without. An import
    // with an empty guid gets nothing. For "taken", the only report is 5, which another import
    // already has, and "unsure" has two reports to choose from.
    const events = [
      { datastore_guid: "mail", event_package_path: pathOf("12"), sequence: null },
      { datastore_guid: "mail", event_package_path: pathOf("12"), sequence: 12 },
      { datastore_guid: "mail", event_package_path: pathOf("12abc"), sequence: 4 },
      { datastore_guid: "mail", event_package_path: null, sequence: null },
      { datastore_guid: "", event_package_path: pathOf("12"), sequence: null },
      { datastore_guid: "taken", event_package_path: pathOf("5"), sequence: 5 },
      { datastore_guid: "taken", event_package_path: pathOf(""), sequence: null },
      { datastore_guid: "unsure", event_package_path: null, sequence: null },
    ];
    for (const { sequence, ...values } of events) addImport(vault, values);
    for (const [datastore_guid, event_sequence] of [
      ["mail", 4],
      ["taken", 5],
      ["unsure", 1],
      ["unsure", 2],
    ]) {
      addRow(vault, "import_quality", { datastore_guid, event_sequence });
    }

    await migrateTo(32, vault);

    // `no_package` is 1 just where no number was found.
    expect(vault.all("SELECT event_sequence, no_package FROM event_import")).toEqual(
      events.map(({ sequence }) => ({ event_sequence: sequence, no_package: Number(sequence === null) })),
    );
  });
});

describe("version 41", () => {
  it("knows the source of what a project's search has found, unless several have a block of that name", async () => {
    const vault = vaultBefore(41);
    addRow(vault, "datastore", { _id: 2, guid: "diary", datasource: 1 });
    addRow(vault, "project", { _id: 1, datastore_id: 1 });
    addRow(vault, "project_scope_rule", { _id: 3, project_id: 1, rule_type: "saved_search" });
    // "own" will have a block in one datastore, "shared" in two and "gone" in none. Only the first
    // can be traced to a source, and the rows of the others are dropped.
    for (const block_source_uid of ["own", "shared", "gone"]) {
      addRow(vault, "project_scope_search_blocks", { project_id: 1, search_rule_id: 3, block_source_uid });
    }
    addBlock(vault, { source_uid: "own" });
    for (const datastore of [1, 2]) addBlock(vault, { source_uid: "shared", datastore });

    await migrateTo(41, vault);

    expect(vault.all("SELECT * FROM project_scope_search_blocks")).toMatchObject([
      { project_id: 1, datastore_id: 1, block_source_uid: "own", search_rule_id: 3 },
    ]);
  });
});

describe("version 42", () => {
  it("keeps the quality reports of sources that are still there", async () => {
    const vault = vaultBefore(42);
    // Only "mail" has a row in `datastore`.
    for (const datastore_guid of ["mail", "gone"]) addRow(vault, "import_quality", { datastore_guid });
    await migrateTo(42, vault);
    expect(vault.all("SELECT datastore_guid FROM import_quality")).toEqual([{ datastore_guid: "mail" }]);
  });
});

describe("version 44", () => {
  it("counts the entries of imports whose sources still hold just what they brought", async () => {
    const vault = vaultBefore(44);
    for (const [_id, guid] of [
      [2, "updated"],
      [3, "grown"],
      [4, "damaged"],
    ]) {
      addRow(vault, "datastore", { _id, guid, datasource: 1 });
    }
    vault.raw.pragma("foreign_keys = OFF");
    // Gets blocks and an import but no row in `datastore`, which needs foreign keys to be off.
    const gone = 5;
    for (const datastore of [1, 2, 3, 4, gone]) {
      addBlock(vault, { datastore, is_entry: 1 });
      addBlock(vault, { datastore, is_entry: 0 });
      // For datastore 5 this reads past the end and gives undefined, so its import has no
      // metadata.
      const metadata = [null, '{"datasourceName":"mbox"}', '{"datasourceName":"mbox"}', "damaged"][
        datastore - 1
      ];
      addImport(vault, { datastore, added_blocks: datastore === 3 ? 1 : 2, metadata });
    }
    for (const changed_blocks of [0, 1]) {
      const event_id = addRow(vault, "event", { type: 2 });
      addRow(vault, "event_update", {
        event_id,
        datastore: 2,
        changed_blocks,
        added_blocks: 0,
        deleted_blocks: 0,
      });
    }

    await migrateTo(44, vault);

    const read = (table: string) =>
      vault.all<{ metadata: string | null }>(`SELECT metadata FROM ${table}`).map((row) => row.metadata);
    // Every source holds two blocks, one of them an entry. Only the first import is counted: it
    // brought 2 blocks, and its source still has 2. The second source was updated since, the third
    // holds 2 blocks where its import brought 1, the fourth has metadata that is not JSON, and the
    // fifth is gone.
    expect(read("event_import")).toEqual([
      '{"entries":{"added":1,"changed":0,"removed":0,"others":0}}',
      '{"datasourceName":"mbox"}',
      '{"datasourceName":"mbox"}',
      "damaged",
      null,
    ]);
    // An update that touched no block surely touched no entry, so its zeros are known. Which block
    // the other one changed is not.
    expect(read("event_update")).toEqual(['{"entries":{"added":0,"changed":0,"removed":0}}', null]);
  });
});

describe("version 45", () => {
  it("finds what one reads, and leaves alone what a project's documents keep beside their text", async () => {
    const vault = vaultBefore(45);
    addRow(vault, "datastore", { _id: 2, guid: "book", datasource: 1, source_domain: "project" });
    // Unlike "book", it does not say that it belongs to a project; only the project's
    // `datastore_id` tells.
    addRow(vault, "datastore", { _id: 3, guid: "early book", datasource: 1 });
    addRow(vault, "project", { _id: 1, datastore_id: 3 });
    const addText = (content: string, property_text: string, metadata: object, more: object = {}) =>
      addBlock(vault, { content, property_text, metadata: JSON.stringify(metadata), ...more });
    // The message and both paragraphs share these, yet "Ann" finds only the message, and "text"
    // finds nothing although the message's old `property_text` contains it.
    const properties = { sender_name: "Ann", sender: "user5", platform: "telegram", variant: "text" };
    const message = addText("See you", "Ann\nuser5\ntelegram\ntext", { entity: { properties } });
    const clause = addText("Rent", "", { original: { wordAst: { list: { label: "2.2" } } } });
    const callout = addText("Wear shoes", "", { blockType: "callout", title: "Slippery deck" });
    const post = addText(
      "Salt &amp; pepper",
      "",
      { processed_data: { blockType: "tweet", datasource: "x-twitter" } },
      { annotations_text: "\uFFFCSalt & pepper" },
    );
    const paragraph = addText("Chapter", "# Chapter", { entity: { properties } }, { datastore: 2 });
    const earlyParagraph = addText("Preface", "# Preface", { entity: { properties } }, { datastore: 3 });
    addText("a.md", "local", {}, { datastore: 2, source_uid: "agent-workspace:a.md" });

    await migrateTo(45, vault);

    // The double quotes make the text one FTS5 phrase, so that signs such as "#", "&" and "." are
    // not read as query syntax.
    const find = (text: string) =>
      vault.all<{ rowid: number }>(`SELECT rowid FROM fts_block('"${text}"')`).map(({ rowid }) => rowid);
    expect(
      ["Ann", "text", "local", "2.2", "slippery", "salt & pepper", "# Chapter", "# Preface"].map(find),
    ).toEqual([[message], [], [], [clause], [callout], [post], [paragraph], [earlyParagraph]]);
  });

  it("finds blocks by their properties, whatever their columns hold", async () => {
    const vault = vaultBefore(45);
    // None of these may stop the step. The last two contain "apple", but not as a named property,
    // so they must not be found.
    const metadata = [null, "null", "[1]", "{broken", '{"entity":{"properties":["apple"]}}', '"apple"'];
    for (const text of metadata) addBlock(vault, { content: "", metadata: text });
    const metadataOfChatgpt = '{"processed_data":{"datasource":"chatgpt"}}';
    const bytes = addBlock(vault, { content: Buffer.from("pear"), metadata: metadataOfChatgpt });
    // More than are read at once.
    vault.transaction(() => {
      // The ids leave a gap after the seven blocks above, and 1001 to 3500 makes 2500 blocks.
      for (let id = 1001; id <= 3500; id += 1) {
        const described = `{"entity":{"properties":{"title":"apple ${id}"}}}`;
        addBlock(vault, { _id: id, content: "", metadata: described });
      }
    });

    await migrateTo(45, vault);

    // Exactly the blocks of the loop: fewer would mean that a batch was skipped, more that the odd
    // metadata was indexed. The block with the highest id is looked up by itself, as it is the
    // last to be read.
    expect(vault.get("SELECT count(*) AS found FROM fts_block('apple')")).toEqual({ found: 2500 });
    expect(vault.all("SELECT rowid FROM fts_block('\"apple 3500\"')")).toEqual([{ rowid: 3500 }]);
    expect(vault.all("SELECT rowid FROM fts_block('pear')")).toEqual([{ rowid: bytes }]);
  });

  it("notes from which source each item of a collection came", async () => {
    const vault = vaultBefore(45);
    addRow(vault, "datastore", { _id: 2, guid: "notes", datasource: 1 });
    addRow(vault, "datastore", { _id: 3, guid: "going", datasource: 1, status: "deleting" });
    // Datastore 3 is being deleted and does not count as a source, so "lost" ends up with none.
    // "shown" is left with two candidates and goes to 2, whose block was stored before that of 1.
    for (const [datastore, source_uid] of [
      [3, "shown"],
      [2, "shown"],
      [1, "shown"],
      [1, "own"],
      [3, "lost"],
    ]) {
      addBlock(vault, { datastore, source_uid });
    }
    const collection_id = addRow(vault, "vault_collection", { guid: "plums" });
    for (const block_source_uid of ["own", "shown", "lost"]) {
      addRow(vault, "vault_collection_item", { collection_id, block_source_uid });
    }

    await migrateTo(45, vault);

    const sql = "SELECT block_source_uid AS name, datastore_id AS source FROM vault_collection_item";
    expect(vault.all(sql)).toEqual([
      { name: "own", source: 1 },
      { name: "shown", source: 2 },
      { name: "lost", source: null },
    ]);
  });
});
