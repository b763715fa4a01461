import { mkdirSync, readdirSync, renameSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { writeFiles } from "../../../features/import-v2/framework/testing/write-files.ts";
import { listEventSequences } from "../../../features/import-v2/packages/event-folders.ts";
import {
  createTestVault,
  importInThread,
  type TestVault,
} from "../../../features/import-v2/pipeline/testing/import-worker-run.ts";
import { readPackageHistory } from "../../../features/import-v2/pipeline/testing/package-history.ts";
import { readChanges } from "../review/read-changes.ts";
import { previewRewind } from "./run-rewind-task.ts";
import { locateNotes, rewindNotes } from "./testing/rewind-notes.ts";

const DEAR = "note 7.md";
const textOf = (index: number) => `# Note ${index}\n\nWritten on day ${index}\n\n- One\n- Two\n`;

let vault: TestVault;
let notes: string;
beforeEach(async () => {
  vault = await createTestVault();
  notes = join(vault.folder, "notes");
  const files = Array.from({ length: 60 }, (_, index) => [`inbox/note ${index}.md`, textOf(index)]);
  writeFiles(notes, Object.fromEntries(files));
});

const blocks = () =>
  vault.client.db.all(`
    SELECT block.source_uid, block.content, block.id_path, block.ctime, parent.source_uid AS container
    FROM block LEFT JOIN block AS parent ON parent._id = block.container ORDER BY block.source_uid`);

/** What hangs on the one note that somebody has put into a collection and tagged. */
function dearNote(): Readonly<Record<string, unknown>> | undefined {
  return vault.client.db.get(`
    SELECT tagged.source_uid AS uid, (SELECT group_concat(content, ' ') FROM block WHERE container = tagged._id) AS text
    FROM vault_collection_item JOIN block AS tagged ON tagged.source_uid = block_source_uid
    JOIN tag_item_block ON block_id = tagged._id`);
}

function makeDear(): void {
  const { db } = vault.client;
  const { _id: block_id, source_uid: block_source_uid } = db.get<{ _id: number; source_uid: string }>(
    "SELECT _id, source_uid FROM block WHERE is_entry AND source_uid LIKE ?",
    `%${DEAR}`,
  )!;
  addRow(db, "vault_collection_item", {
    collection_id: addRow(db, "vault_collection", {}),
    block_source_uid,
  });
  addRow(db, "tag_item_block", { tag_id: addRow(db, "tag", {}), block_id });
}

async function readLatestChanges(guid: string) {
  const datastoreDir = join(vault.folder, "datastores", guid);
  const eventSequence = Math.max(...(await listEventSequences(datastoreDir)));
  const page = await readChanges({ ...locateNotes(vault, guid), datastoreDir, eventSequence, limit: 99 });
  return page.found ? page.changes : [];
}

it.each(["markdown", "filesystem"])("keeps what hangs on the notes of a renamed folder: %s", async (kind) => {
  const { datastoreGuid: guid = "" } = await importInThread(vault, kind, notes);
  makeDear();
  const first = blocks();
  renameSync(join(notes, "inbox"), join(notes, "archive"));
  writeFiles(notes, { "archive/note 3.md": textOf(3).replace("day", "this day") });
  const { statistics } = await importInThread(vault, kind, notes, guid);
  expect(statistics.activity).toMatchObject({ blocksAdded: 0, blocksDeleted: 0 });
  const told = (await readLatestChanges(guid)).flatMap(({ parts }) =>
    parts.flatMap((part) => (part.kind === "new" ? part.text : [])),
  );
  expect(told).toEqual([...(kind === "filesystem" ? ["archive"] : []), "this "]);
  expect(dearNote()).toMatchObject({ uid: expect.stringContaining(`archive/${DEAR}`) });

  writeFiles(notes, { [`archive/${DEAR}`]: "# Edited" });
  await importInThread(vault, kind, notes, guid);
  expect(dearNote()).toMatchObject({
    uid: expect.stringContaining(`archive/${DEAR}`),
    text: expect.stringContaining("Edited"),
  });

  const task = { ...locateNotes(vault, guid), targetSequence: 1, tempDir: join(vault.folder, "temp") };
  expect(await previewRewind(task)).toMatchObject({
    returning: { count: 0 },
    changing: { count: 2 },
    leaving: { count: 0 },
  });
  await rewindNotes(vault, guid, 1);
  expect(blocks()).toEqual(first);
  expect(dearNote()).toMatchObject({ uid: expect.stringContaining(`inbox/${DEAR}`) });
  const history = await readPackageHistory(join(vault.folder, "datastores", guid));
  const states = history.map(({ contents }) => contents);
  expect(history.map(({ contentsBefore }) => contentsBefore)).toEqual([{}, ...states.slice(0, -1)]);
  expect(states[3]).toEqual(states[0]);
});

it("tells of notes that lie in another folder, but not of all in a folder that is called something else", async () => {
  const names = ["note 1.md", "note 2.md"];
  for (const name of names) writeFiles(notes, { [`inbox/${name}`]: `All about ${name}. `.repeat(20) });
  const { datastoreGuid: guid = "" } = await importInThread(vault, "markdown", notes);
  const update = async () => {
    const { activity } = (await importInThread(vault, "markdown", notes, guid)).statistics;
    const told = (await readLatestChanges(guid)).map(({ sourceUid, others }) => [
      sourceUid,
      others.includes("place"),
    ]);
    expect(activity).toMatchObject({ blocksAdded: 0, blocksModified: told.length, blocksDeleted: 0 });
    return told;
  };
  renameSync(join(notes, "inbox"), join(notes, "archive"));
  expect(await update()).toEqual([]);

  mkdirSync(join(notes, "trips"));
  for (const name of names) renameSync(join(notes, "archive", name), join(notes, "trips", name));
  expect(await update()).toEqual(names.map((name) => [`trips/${name}`, true]));
});

it("finds files as old as before that were copied into a folder of another name", async () => {
  const { datastoreGuid: guid = "" } = await importInThread(vault, "filesystem", notes);
  const times = () => vault.client.db.all("SELECT ctime, mtime FROM block ORDER BY _id");
  const before = times();
  renameSync(join(notes, "inbox"), join(notes, "archive"));
  for (const name of readdirSync(join(notes, "archive"))) utimesSync(join(notes, "archive", name), 9, 9);
  await importInThread(vault, "filesystem", notes, guid);
  expect(times()).toEqual(before);
});
