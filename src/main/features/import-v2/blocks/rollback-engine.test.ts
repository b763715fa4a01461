import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import type { EffectInput } from "../framework/import-effect.ts";
import type { TempDatabase } from "../framework/temp-database.ts";
import { BlockWriter } from "./block-writer.ts";
import { RollbackEngine } from "./rollback-engine.ts";
import {
  blockAt,
  DATASTORE,
  openTempDatabase,
  openTempVault,
  storedBlockAt,
} from "./testing/open-temp-vault.ts";

let client: WorkerDbClient;
let tempDb: TempDatabase;

beforeEach(async () => {
  client = await openTempVault();
  tempDb = await openTempDatabase();
});

function contentsOfVault(): unknown {
  return {
    blocks: client.db.all("SELECT * FROM block ORDER BY _id"),
    dates: client.db.all("SELECT * FROM block_dates ORDER BY block"),
    tags: client.db.all("SELECT * FROM tag_item_block ORDER BY block_id"),
    tombstones: client.db.all("SELECT * FROM block_tag_tombstone"),
    annotations: client.db.all("SELECT block, type FROM annotation_mark_index ORDER BY block, type"),
    found: client.db.all("SELECT rowid FROM fts_block WHERE fts_block MATCH 'text' ORDER BY rowid"),
  };
}

describe("undoing what was written to the vault", () => {
  it("gives back every block as it was, deleted ones with all that hung on them", async () => {
    const config = { dbClient: client, datastoreId: DATASTORE, batchSize: 100 };
    const bold = { id: "1", type: "bold", range: "[0..1)", attributes: {} };
    const offset_content = { text: "Text", blocks: [], marks: [bold] };
    const paths = ["a", "a/b", "a/b/c", "a/b/c/d", "x", "x/y"];
    // One reads only the annotated text of it.
    const content = '{"text":"Text"}';
    new BlockWriter(config).writeBlocks(
      paths.map((path) => blockAt(path, { content, offset_content, additional_dates: '{"edited":5}' })),
    );
    const tag = addRow(client.db, "tag", {});
    client.db.run("INSERT INTO tag_item_block (tag_id, block_id, added_at) SELECT ?, _id, 7 FROM block", tag);
    const before = contentsOfVault();

    const moved = [
      { property: "container", oldValue: "x", newValue: "new" },
      { property: "content", oldValue: content, newValue: "Changed" },
      { property: "metadata", oldValue: "{}", newValue: '{"entity":{"properties":{"title":"text"}}}' },
    ];
    new BlockWriter({ ...config, tempDb }).writeBlocks([
      blockAt("new"),
      storedBlockAt(client, "new/y", {
        diff_type: "modified",
        changes: moved,
        content: "Changed",
        metadata: '{"entity":{"properties":{"title":"text"}}}',
      }),
      storedBlockAt(client, "a/b", { diff_type: "deleted" }),
      storedBlockAt(client, "x", { diff_type: "deleted" }),
    ]);
    expect(contentsOfVault()).not.toEqual(before);

    const result = await new RollbackEngine({ tempDb, dbClient: client }).execute();
    expect(result.errors).toEqual([]);
    expect(contentsOfVault()).toEqual(before);
  });

  it("gives blocks their old names back", async () => {
    const config = { dbClient: client, datastoreId: DATASTORE, batchSize: 100 };
    new BlockWriter(config).writeBlocks(["a", "a/b", "a/b/c"].map((path) => blockAt(path)));
    const before = contentsOfVault();
    const rowIdOf = (uid: string) => storedBlockAt(client, uid, { diff_type: "modified" }).block_primary_key!;
    const renamings = [
      { rowId: rowIdOf("a"), oldUid: "a", newUid: "b", isGone: 0 },
      { rowId: rowIdOf("b"), oldUid: "b", newUid: "a", isGone: 0 },
    ];
    new BlockWriter({ ...config, tempDb }).writeBlocksByLevel({
      maxLevel: 0,
      totalBlockCount: 0,
      getBlocksForLevel: () => [],
      getDeletesForLevel: () => [],
      getRenamings: () => [renamings],
    });
    expect(contentsOfVault()).not.toEqual(before);
    await new RollbackEngine({ tempDb, dbClient: client }).execute();
    expect(contentsOfVault()).toEqual(before);
  });

  it("lists what it can't undo, and undoes the rest", async () => {
    const otherDatastore = addRow(client.db, "datastore", { datasource: 1 });
    addRow(client.db, "block", {
      source_uid: "elsewhere",
      datastore: otherDatastore,
      container: null,
      root_id: null,
    });
    const id = addRow(client.db, "block", {
      datastore: DATASTORE,
      container: null,
      root_id: null,
      content: "New",
    });
    const update = (property: string, oldValue: unknown): EffectInput => ({
      effectType: "block_update",
      targetId: property,
      previousState: { id, changes: [{ property, oldValue }] },
    });
    tempDb.recordEffectsBatchSync([
      update("content", "Old"),
      update("container", "elsewhere"),
      { effectType: "block_insert", targetId: "lost" },
    ]);
    const onProgress = vi.fn();
    const { rolledBack, errors } = await new RollbackEngine({
      tempDb,
      dbClient: client,
      onProgress,
    }).execute();
    expect(rolledBack).toBe(1);
    expect(errors.map(({ message }) => message)).toEqual([
      "Cannot rollback block_insert without newState: lost",
      `Cannot restore container for block ${id}: parent source_uid "elsewhere" not found in datastore`,
    ]);
    expect(client.db.get("SELECT content FROM block WHERE _id = ?", id)).toEqual({ content: "Old" });
    expect(onProgress).toHaveBeenLastCalledWith(3, 3);
  });
});

it("undoes what was done to files", async () => {
  const folder = tempFolder();
  const pathOf = (name: string) => join(folder, name);
  const bytes = Buffer.from([0, 255, 13, 10, 128]);
  for (const name of ["created", "moved", "replaced", "fresh"]) writeFileSync(pathOf(name), name);
  tempDb.recordEffectsBatchSync([
    { effectType: "file_create", targetId: pathOf("created"), filePath: pathOf("created") },
    { effectType: "file_create", targetId: pathOf("gone already") },
    { effectType: "file_move", targetId: pathOf("moved"), previousState: { src: pathOf("source") } },
    {
      effectType: "file_replace",
      targetId: pathOf("replaced"),
      previousState: { oldBytesBase64: bytes.toString("base64") },
    },
    { effectType: "file_replace", targetId: pathOf("fresh"), previousState: { oldBytesBase64: "" } },
    { effectType: "file_delete", targetId: pathOf("deleted") },
    { effectType: "file_move", targetId: pathOf("missing"), previousState: { src: pathOf("nowhere") } },
  ]);
  const { rolledBack, errors } = await new RollbackEngine({ tempDb, dbClient: client }).execute();
  expect([rolledBack, errors.map(({ effect }) => effect.targetId)]).toEqual([6, [pathOf("missing")]]);
  expect(["created", "moved", "fresh"].filter((name) => existsSync(pathOf(name)))).toEqual([]);
  expect(readFileSync(pathOf("source"), "utf8")).toBe("moved");
  expect(readFileSync(pathOf("replaced"))).toEqual(bytes);
});
