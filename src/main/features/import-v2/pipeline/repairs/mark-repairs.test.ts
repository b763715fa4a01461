import {
  globSync,
  mkdirSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { readEntryChanges } from "../../../../../../shared/imports/entry-changes.ts";
import { readChanges } from "../../../../services/datastore/review/read-changes.ts";
import { rewindNotes } from "../../../../services/datastore/rewind/testing/rewind-notes.ts";
import { writeFiles } from "../../framework/testing/write-files.ts";
import { sessionLog, writeHome } from "../../plugins/local-ai/testing/session-log.ts";
import { paragraph, writeDocx } from "../../plugins/word/testing/write-docx.ts";
import { createTestVault, importInThread, runInThread } from "../testing/import-worker-run.ts";

const REPAIR = { added: 0, changed: 0, removed: 0, isRepair: true };
const CHANGED = { added: 0, changed: 1, removed: 0 };
const NOTHING = { added: 0, changed: 0, removed: 0 };

async function openSource(datasourceName: string, chosen: readonly string[] | string) {
  const vault = await createTestVault();
  const locate = (name: string) => join(vault.folder, name);
  let paths = typeof chosen === "string" ? locate(chosen) : chosen.map(locate);
  let datastoreGuid: string | undefined;
  const { db } = vault.client;
  return {
    ...vault,
    db,
    /** What the event of the update tells, and which texts its history lists. */
    update: async (pluginConfig = {}) => {
      const options = { pluginConfig };
      ({ datastoreGuid } = await importInThread(vault, datasourceName, paths, datastoreGuid, options));
      const [event] = db.all<{ sequence: number | null; metadata: string }>(
        "SELECT event_sequence AS sequence, metadata FROM event_update ORDER BY event_id DESC LIMIT 1",
      );
      if (!event) return {};
      const entries = readEntryChanges(event.metadata);
      if (event.sequence === null) return { entries, texts: [] };
      const page = await readChanges({
        vaultDbPath: vault.dbPath,
        datastoreGuid: datastoreGuid!,
        datastoreDir: join(vault.folder, "datastores", datastoreGuid!),
        eventSequence: event.sequence,
        limit: 50,
      });
      const changes = page.found ? page.changes : [];
      const textOf = (part: (typeof changes)[number]["parts"][number]) => ("text" in part ? part.text : "");
      return { entries, texts: changes.map(({ parts }) => parts.map(textOf).join("")) };
    },
    breakOff: () =>
      runInThread(
        vault,
        { datasourceName, datastoreId: datastoreGuid!, source: { type: "directory", path: paths as string } },
        ({ type }, port) => {
          if (type === "commit-gate-request")
            port.postMessage({ type: "commit-gate-abort", reason: "Closing" });
        },
      ),
    goBack: () => rewindNotes(vault, datastoreGuid!, 1),
    loseCopies: () => {
      for (const path of globSync(locate("datastores/**/data"))) rmSync(path, { recursive: true });
    },
    move: (from: string, to: string) => {
      renameSync(locate(from), locate(to));
      paths = locate(to);
    },
    /** As if an earlier version had read less of it. */
    forget: (text: string) => db.run("UPDATE block SET content = 'Unread' WHERE content = ?", text),
    find: (text: string) => db.all("SELECT 1 FROM block WHERE content = ?", text).length,
  };
}

it("brings the words of files that a folder has had all along, and tells only of others", async () => {
  const source = await openSource("filesystem", "papers");
  writeFiles(source.folder, {
    "papers/letters/a.txt": "Dear Ann",
    "papers/b.txt": "Dear Bob",
    "papers/c.txt": "Dear Cat",
  });
  await source.update();
  const leaveAsBefore = () => {
    source.db.run("DELETE FROM block WHERE content LIKE 'Dear %'");
    source.db.run(`UPDATE block SET metadata = json_set(json_remove(metadata, '$.documentVersion'),
      '$.processed_data.previewRenderers', json('["base","text","metadata"]')) WHERE content LIKE '%.txt'`);
  };
  leaveAsBefore();
  expect(await source.update()).toEqual({ entries: REPAIR, texts: [] });
  expect(source.find("Dear Ann")).toBe(1);
  expect(await source.update()).toEqual({ entries: NOTHING, texts: [] });
  source.move("papers", "moved papers");
  expect(await source.update()).toEqual({ entries: NOTHING, texts: [] });
  source.move("moved papers", "papers");
  await source.update();

  leaveAsBefore();
  writeFileSync(join(source.folder, "papers/b.txt"), "Dear Bill");
  renameSync(join(source.folder, "papers/letters"), join(source.folder, "papers/post"));
  const { entries, texts } = await source.update();
  expect(entries).toEqual(CHANGED);
  expect(texts).toContain("Dear Bill");
  expect(texts).not.toContain("Dear Ann");
  expect(texts).not.toContain("Dear Cat");
});

it("tells a change that could not be read when the file was changed", async () => {
  const source = await openSource("filesystem", "papers");
  writeFiles(source.folder, { "papers/a.txt": "Dear Ann" });
  await source.update();
  source.db.run("UPDATE block SET content = 'Dear Bob' WHERE content = 'Dear Ann'");
  source.db.run(`UPDATE block SET metadata = json_set(metadata, '$.documentFailure', 'Locked',
    '$.processed_data.previewRenderers', json('["base","metadata"]')) WHERE content = 'a.txt'`);
  const { entries, texts } = await source.update();
  expect(entries).toEqual(CHANGED);
  expect(texts).toContain("Dear BobAnn");
});

it("knows by their copies which of the chosen files are the same", async () => {
  const source = await openSource("markdown", ["rye.md", "oats.md"]);
  writeFiles(source.folder, { "rye.md": "About rye", "oats.md": "About oats" });
  await source.update();
  source.forget("About rye");
  expect(await source.update()).toEqual({ entries: REPAIR, texts: [] });
  expect(source.find("About rye")).toBe(1);

  source.forget("About rye");
  writeFileSync(join(source.folder, "oats.md"), "Porridge");
  const { entries, texts } = await source.update();
  expect(entries).toEqual(CHANGED);
  expect(texts).toContain("Porridge");
  expect(texts).not.toContain("About rye");
});

it.each(["chosen again", "in a folder"])(
  "tells no better titles of documents %s that an older vault called like their copies",
  async (way) => {
    const source = await openSource("word", ["papers/May/bill.docx", "papers/June/bill.docx"]);
    for (const month of ["May", "June"]) {
      mkdirSync(join(source.folder, "papers", month), { recursive: true });
      await writeDocx(join(source.folder, "papers", month, "bill.docx"), paragraph(`Rent of ${month}`));
    }
    await source.update();
    source.db.run(
      "UPDATE block SET content = replace(metadata ->> '$.sourceFile', '.docx', '') WHERE is_entry",
    );
    if (way === "in a folder") source.move("papers", "moved papers");
    expect(await source.update()).toEqual({ entries: REPAIR, texts: [] });
    expect([source.find("bill (May)"), source.find("bill (June)")]).toEqual([1, 1]);
    expect((await source.update()).entries).toEqual({ added: 0, changed: 0, removed: 0 });
  },
);

it("tells no conversation that is only read anew", async () => {
  const source = await openSource("claude-code-local", ".claude");
  writeHome(join(source.folder, ".claude"), {
    "projects/-pets/cat.jsonl": sessionLog("cat", ["Draw a cat", "Here is a cat"]),
  });
  await source.update();
  source.forget("Here is a cat");
  source.db.run("UPDATE local_ai_source_inventory SET parser_version = 1");
  expect(await source.update()).toEqual({ entries: REPAIR, texts: [] });
  expect(source.find("Unread")).toBe(0);
});

it("takes no change of a file for its own, whatever is left to compare it with", async () => {
  const source = await openSource("markdown", "rye.md");
  const path = join(source.folder, "rye.md");
  writeFileSync(path, "About rye");
  await source.update();
  const { atime, mtime } = statSync(path);
  writeFileSync(path, "About oat");
  utimesSync(path, atime, mtime);
  expect((await source.update()).entries).toEqual(CHANGED);

  await source.goBack();
  source.loseCopies();
  expect((await source.update()).entries).toEqual(CHANGED);
  source.loseCopies();
  source.forget("About oat");
  expect((await source.update()).entries).toEqual(REPAIR);
  source.move("rye.md", "oat.md");
  expect((await source.update()).entries).toEqual(CHANGED);
});

it.each(["goBack", "breakOff"] as const)("tells what was said to an assistant after %s", async (event) => {
  const source = await openSource("claude-code-local", ".claude");
  const write = (...texts: string[]) =>
    writeHome(join(source.folder, ".claude"), { "projects/-pets/cat.jsonl": sessionLog("cat", texts) });
  write("Draw a cat", "Here is a cat");
  await source.update();
  write("Draw a cat", "Here is a cat", "And a dog", "Here is a dog");
  if (event === "goBack") await source.update();
  await source[event]();
  expect(source.find("Here is a dog")).toBe(0);
  source.db.run("UPDATE local_ai_source_inventory SET parser_version = 1");
  expect((await source.update()).entries).toEqual(CHANGED);
});

it("tells what is new in a folder of notes, also behind a link", async () => {
  const source = await openSource("markdown", "notes");
  writeFiles(source.folder, { "notes/rye.md": "About rye", "notes/oats.md": "About oats" });
  await source.update();
  source.forget("About rye");
  expect((await source.update()).entries).toEqual(REPAIR);
  symlinkSync("rye.md", join(source.folder, "notes/link.md"));
  expect((await source.update()).entries).toEqual({ added: 1, changed: 0, removed: 0 });
});

it("tells no note that is only read anew where an older copy has what other imports bring by now", async () => {
  const source = await openSource("markdown", "notes");
  writeFiles(source.folder, { "notes/rye.md": "About rye", "notes/Old.mbox": "From ann" });
  await source.update();
  source.forget("About rye");
  expect((await source.update({ broughtByOthers: ["Old.mbox"] })).entries).toEqual(REPAIR);
});
