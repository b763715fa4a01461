/*
 * Runs whole imports of small exports that the tests write themselves, and checks what then stands
 * in the vault. A test creates a vault, writes an export into its folder, imports it and compares
 * statistics, rows or files. Where a second import follows, it gets the datastoreGuid of the
 * first, so that it updates the same data; its statistics then show what counts as new, changed or
 * missing. Each test has a vault of its own, so their order doesn't matter.
 */
import { cpSync, globSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { withReadableContent } from "../../../../database/vault/readable-content.ts";
import { exportFromVault } from "../../pipeline/testing/export-from-vault.ts";
import { createTestVault, importInThread } from "../../pipeline/testing/import-worker-run.ts";
import { rawConversation, writeExport } from "./testing/sample-export.ts";

it("brings an export into the vault, and finds nothing new in it the next time", async () => {
  const vault = await createTestVault();
  const path = join(vault.folder, "export");
  const parts = ["My cat", { content_type: "image_asset_pointer", asset_pointer: "sediment://file_ab1" }];
  // The times are null, so both imports must arrive at the same substitute. If that were the
  // current time, the second would report changes.
  const question = { role: "user", create_time: null, content: { content_type: "multimodal_text", parts } };
  const answer = { create_time: null, content: "A *good* cat\n\n```js\ncat();\n```" };
  writeExport(path, {
    "conversations.json": [rawConversation("c", [question, answer])],
    "file_ab1.png": "pixels",
  });

  const first = await importInThread(vault, "chatgpt", path);
  expect(first.statistics.activity).toMatchObject({ blocksAdded: 5 });
  const images = vault.client.db.all("SELECT source_uid FROM block WHERE annotations_blocks LIKE '%res://%'");
  expect(images).toEqual([{ source_uid: "c-m0" }]);
  const [image] = globSync("datastores/*/events/1/resources/*.png", { cwd: vault.folder });
  expect(readFileSync(join(vault.folder, image!), "utf8")).toBe("pixels");

  // Nothing was written in between, so the 5 blocks that were added must all come back as
  // unchanged.
  const second = await importInThread(vault, "chatgpt", path, first.datastoreGuid);
  expect(second.statistics.activity).toMatchObject({ blocksAdded: 0, blocksModified: 0, blocksUnchanged: 5 });
});

it("shows a picture that comes with a later export", async () => {
  const vault = await createTestVault();
  const path = join(vault.folder, "export");
  const part = { content_type: "image_asset_pointer", asset_pointer: "file-service://file-U1" };
  const question = { role: "user", content: { content_type: "multimodal_text", parts: ["My cat", part] } };
  // The message names a picture, but its file isn't part of this first export.
  writeExport(path, { "conversations.json": [rawConversation("c", [question])] });
  const { datastoreGuid } = await importInThread(vault, "chatgpt", path);
  const findShown = () =>
    vault.client.db.all("SELECT 1 FROM block WHERE annotations_blocks LIKE '%res://%.png%'");
  expect(findShown()).toEqual([]);
  // The file is called .dat, yet findShown looks for .png, so the type has to come from the
  // content, which begins with the PNG signature. In latin1 the \x89 stays one byte; UTF-8 would
  // make two of it.
  writeExport(path, { "file-U1.dat": Buffer.from("\x89PNG\r\n\x1a\n and more", "latin1") });
  await importInThread(vault, "chatgpt", path, datastoreGuid);
  expect(findShown()).toHaveLength(1);
});

it("keeps the messages of a chat and of its copy apart, whatever the order of the export", async () => {
  const vault = await createTestVault();
  const path = join(vault.folder, "export");
  const parts = ["My cat", { content_type: "image_asset_pointer", asset_pointer: "sediment://file_ab1" }];
  const question = { id: "m1", role: "user", content: { content_type: "multimodal_text", parts } };
  const answer = { id: "m2", content: "A good cat" };
  // Both hold m1 and m2, as a copied chat does, and differ in their time of creation.
  const conversations = [
    rawConversation("original", [question, answer], { create_time: 5 }),
    rawConversation("branch", [question, answer, { id: "m3", content: "Really" }], { create_time: 6 }),
  ];
  writeExport(path, { "conversations.json": conversations, "file_ab1.png": "pixels" });
  const first = await importInThread(vault, "chatgpt", path);
  expect(first.statistics.activity).toMatchObject({ blocksAdded: 10 });
  const turns = vault.client.db.all(
    `SELECT block.source_uid AS turn, conversation.source_uid AS conversation
     FROM block JOIN block AS conversation ON conversation._id = block.container
     WHERE conversation.source_uid IN ('original', 'branch') ORDER BY block.source_uid`,
  );
  // The older conversation keeps the plain ids, and the later one adds its own id to those that
  // are taken: m1 becomes m1_branch. Nobody else has m3, so it stays as it is.
  expect(turns).toEqual([
    { turn: "m1", conversation: "original" },
    { turn: "m1_branch", conversation: "branch" },
    { turn: "m2", conversation: "original" },
    { turn: "m2_branch", conversation: "branch" },
    { turn: "m3", conversation: "branch" },
  ]);

  // Now the copy is read first. If the first reader got the plain ids, m1 would move to the other
  // conversation and the counts below wouldn't be zero.
  writeExport(path, { "conversations.json": conversations.toReversed() });
  const second = await importInThread(vault, "chatgpt", path, first.datastoreGuid);
  expect(second.statistics.activity).toMatchObject({
    blocksAdded: 0,
    blocksModified: 0,
    blocksDeleted: 0,
    blocksUnchanged: 10,
  });
});

it("keeps what an export lacks, and tells of files that are missing", async () => {
  const vault = await createTestVault();
  const path = join(vault.folder, "export");
  const parts = ["Hi", { content_type: "image_asset_pointer", asset_pointer: "sediment://file_ab1" }];
  const shared = { id: "m1", role: "user", content: { content_type: "multimodal_text", parts } };
  const files = {
    "conversations-001.json": [rawConversation("original", [shared], { create_time: 5 })],
    "conversations-002.json": [rawConversation("branch", [shared, { id: "m2" }], { create_time: 6 })],
  };
  // The manifest lists the two conversation files, but not the picture.
  const export_files = Object.keys(files).map((name) => ({ path: name, size_bytes: 1 }));
  writeExport(path, {
    ...files,
    "export_manifest.json": { version: 1, export_files },
    "file_ab1.png": "pixels",
  });
  const whole = await importInThread(vault, "chatgpt", path);
  expect(whole.statistics).not.toHaveProperty("missingParts");

  const unchanged = { blocksAdded: 0, blocksModified: 0, blocksDeleted: 0 };
  // Two files go, yet only one is expected as left out, as the manifest doesn't list the other.
  for (const name of ["conversations-001.json", "file_ab1.png"]) rmSync(join(path, name));
  // The message m1 now occurs in the copy alone. That nothing changes shows that it keeps the id
  // it got from the whole export and doesn't take over the plain one.
  const half = await importInThread(vault, "chatgpt", path, whole.datastoreGuid);
  expect(half.statistics).toMatchObject({ activity: unchanged, leftOut: { files: 1 } });

  // This name doesn't fit the pattern by which a folder is searched. A file that is given by its
  // own path must be taken all the same.
  const piece = join(vault.folder, "conversations-002 (1).json");
  cpSync(join(path, "conversations-002.json"), piece);
  const one = await importInThread(vault, "chatgpt", piece, whole.datastoreGuid);
  // Here no manifest stands beside the file, and the missing conversation is reported by its title
  // instead.
  expect(one.statistics).toMatchObject({ activity: unchanged, missingParts: { names: ["About original"] } });
});

it("puts new messages behind those that an export lacks, also without a date", async () => {
  const vault = await createTestVault();
  const path = join(vault.folder, "export");
  // The keys are the ids, their order is that of the messages, and each id is also the text.
  const update = (messages: Readonly<Record<string, number | null>>, datastoreId?: string) => {
    const said = Object.entries(messages).map(([id, create_time]) => ({ id, create_time, content: id }));
    writeExport(path, { "conversations.json": [rawConversation("c", said)] });
    return importInThread(vault, "chatgpt", path, datastoreId);
  };
  const { datastoreGuid } = await update({ Tea: 1, Rum: 2, Milk: 3 });
  // Compared with the first export, Rum is gone, Sugar is new without a time and Cake is new with
  // one.
  await update({ Tea: 1, Milk: 3, Sugar: null, Cake: 4 }, datastoreGuid);
  const read = vault.client.db.all(
    `SELECT source_uid AS id FROM block
     WHERE container = (SELECT _id FROM block WHERE source_uid = 'c') ORDER BY sequence`,
  );
  // Rum stays between Tea and Milk although the second export lacks it. Sugar takes the time 3 of
  // Milk before it and so stands behind Milk and before Cake with 4; with a time of zero it would
  // come first.
  expect(read).toEqual(["Tea", "Rum", "Milk", "Sugar", "Cake"].map((id) => ({ id })));
});

it("removes nothing for an export of another account", async () => {
  const vault = await createTestVault();
  const update = async (user: string, conversation: string, datastoreId?: string) => {
    // A folder for each user, so that the second export doesn't mix with the files of the first.
    const path = join(vault.folder, user);
    const conversations = [rawConversation(conversation, [{ content: `Some ${conversation}` }])];
    writeExport(path, { "conversations.json": conversations, "user.json": { id: user } });
    return importInThread(vault, "chatgpt", path, datastoreId);
  };
  const { datastoreGuid } = await update("ann", "tea");
  // The second account knows nothing of the first conversation. It must be reported as missing and
  // not deleted.
  expect((await update("bob", "rum", datastoreGuid)).statistics).toMatchObject({
    activity: { blocksDeleted: 0 },
    missingParts: { names: ["About tea"] },
  });
});

it("has the words of formulas, products and letters found, read and exported", async () => {
  const vault = await createTestVault();
  const path = join(vault.folder, "export");
  // U+E200 opens a sign, U+E202 parts its name from the data and U+E201 closes it. All three are
  // private use characters, which have no meaning in Unicode itself.
  const sign = (name: string, object: object) => `\uE200${name}\uE202${JSON.stringify(object)}\uE201`;
  // The third sign has no words to show, and none may appear for it. The subject in the last part
  // has escaped quotes, which must come out as plain ones.
  const parts = [
    sign("genui", { math_block_v2: { content: "y = wx" } }),
    sign("products", { selections: [["turn0product2", "Lenovo Tab"]] }),
    sign("genui", { id: "x" }),
    ':::writing{variant="email" subject="Rent from \\"May\\""}\nDear Ann\n:::',
  ];
  writeExport(path, { "conversations.json": [rawConversation("c", [{ content: parts.join("\n\n") }])] });
  const { datastoreGuid } = await importInThread(vault, "chatgpt", path);

  const { db } = vault.client;
  const read = (condition: string) =>
    withReadableContent(
      db.raw,
      db.all<{ _id: number; content: string }>(
        `SELECT _id, content FROM block WHERE container = (SELECT _id FROM block WHERE source_uid = 'c-m0')
         AND ${condition} ORDER BY sequence`,
      ),
    ).map(({ content }) => content);
  const texts = ["$$y = wx$$", "Lenovo Tab", 'Rent from "May"', "Dear Ann"];
  // Blocks with empty content are passed over, so this checks the words and their order, not the
  // number of blocks.
  expect(read("true").filter(Boolean)).toEqual(texts);
  // The inner quotes make it a search for the phrase. It is in lower case and must still find the
  // product, so the name has to be in the search index too.
  expect(read(`_id IN (SELECT rowid FROM fts_block('"lenovo tab"'))`)).toEqual(["Lenovo Tab"]);
  const { files, read: readFile } = await exportFromVault(vault, datastoreGuid!, "markdown");
  // Joined by blank lines, the four texts must follow each other in the Markdown with nothing
  // between them.
  expect(readFile(files[0]!)).toContain(texts.join("\n\n"));
});
