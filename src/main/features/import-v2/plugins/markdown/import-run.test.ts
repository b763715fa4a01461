import { cpSync, globSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { writeFiles } from "../../framework/testing/write-files.ts";
import {
  createTestVault,
  importInThread,
  runInThread,
  type TestVault,
} from "../../pipeline/testing/import-worker-run.ts";

const PIXEL = "\x89PNG\r\n\x1a\n";
const NOTES = {
  "Home.md":
    "---\ntags: [travel]\ndate: 2023-09-12\n---\n# Home\n\nSee [[kyoto|the city]] and [the plan](plans/Plan%20A.md#costs).\n\n![[sea.png]]",
  "places/Kyoto.md": "Temples\n\n- one\n- two",
  "plans/Plan A.md": "![](../media/sea.png)\n\nThe [offer](../media/offer.pdf)",
  "media/sea.png": PIXEL,
  "media/offer.pdf": "%PDF-1.4",
};
const UNCHANGED = { blocksAdded: 0, blocksModified: 0, blocksDeleted: 0 };

const importNotes = async (vault: TestVault, path: string, datastoreId?: string) =>
  importInThread(vault, "markdown", path, datastoreId);

it("finds nothing new in a folder that was copied, renamed or synchronised, and only what changed in it", async () => {
  const vault = await createTestVault();
  const folder = join(vault.folder, "notes");
  writeFiles(folder, NOTES);
  const { datastoreGuid, statistics } = await importNotes(vault, folder);
  expect(statistics.activity).toMatchObject({ blocksAdded: 12 });

  const update = async (path: string) => (await importNotes(vault, path, datastoreGuid)).statistics.activity;
  const [copy, moved] = ["copy", "moved"].map((name) => join(vault.folder, name));
  cpSync(folder, copy!, { recursive: true });
  expect(await update(copy!)).toMatchObject(UNCHANGED);
  renameSync(folder, moved!);
  writeFileSync(join(moved!, "Home.md"), NOTES["Home.md"].replaceAll("\n", "\r\n"));
  expect(await update(moved!)).toMatchObject(UNCHANGED);

  writeFileSync(join(moved!, "places/Kyoto.md"), "Temples\n\n- one\n- three");
  expect(await update(moved!)).toMatchObject({ blocksAdded: 1, blocksModified: 0, blocksDeleted: 1 });
});

it.each([
  { name: "only its folder is read again", chosen: "notes/plans" },
  { name: "it alone is read again", chosen: "notes/plans/Plan A.md" },
  { name: "they lie in iCloud only", chosen: "notes", isInICloud: true },
])("keeps the files that a note shows from elsewhere when $name", async ({ chosen, isInICloud }) => {
  const vault = await createTestVault();
  writeFiles(join(vault.folder, "notes"), NOTES);
  const { datastoreGuid } = await importNotes(vault, join(vault.folder, "notes"));
  for (const name of isInICloud ? ["sea.png", "offer.pdf"] : []) {
    const media = join(vault.folder, "notes/media");
    renameSync(join(media, name), join(media, `.${name}.icloud`));
  }
  const { statistics } = await importNotes(vault, join(vault.folder, chosen), datastoreGuid);
  expect(statistics.activity).toMatchObject(UNCHANGED);
});

it("keeps a note whose drive is unplugged, and deletes what has left the folder", async () => {
  const vault = await createTestVault();
  const folder = join(vault.folder, "notes");
  writeFiles(folder, { "a.md": "A", "disk/b.md": "B" });
  symlinkSync(join(folder, "disk/b.md"), join(folder, "linked.md"));
  symlinkSync(folder, join(folder, "circle"));
  const { datastoreGuid, statistics } = await importNotes(vault, folder);
  expect(statistics.activity).toMatchObject({ blocksAdded: 6 });
  rmSync(join(folder, "disk"), { recursive: true });
  const second = await importNotes(vault, folder, datastoreGuid);
  expect(second.statistics.activity).toMatchObject({ ...UNCHANGED, blocksDeleted: 2 });
});

it("leaves the titles of notes as they are when it reads the copies in the archive", async () => {
  const vault = await createTestVault();
  const notes = { "A/plan.md": "One", "B/plan.md": "Two", "B/to do.md": "Three", "A/To Do.md": "Four" };
  writeFiles(vault.folder, notes);
  const chosen = Object.keys(notes).map((path) => join(vault.folder, path));
  const { datastoreGuid } = await importInThread(vault, "markdown", chosen);
  const copies = globSync(join(vault.folder, "datastores/*/events/*/data/*.md"));
  expect(copies).toHaveLength(4);
  const again = await importInThread(vault, "markdown", copies, datastoreGuid);
  expect(again.statistics.activity).toMatchObject(UNCHANGED);
});

it("keeps no copy of what other imports bring of its folder, unless it has read something there", async () => {
  const vault = await createTestVault();
  const folder = join(vault.folder, "notes");
  writeFiles(folder, {
    "Home.md": "![](cups/tea.png) ![](club/tea.png)",
    "cups/tea.png": PIXEL,
    "Old.mbox": "Tea",
    "old/Old.mbox": "Milk",
    "chats/a.json": "{}",
    "club/tea.png": PIXEL,
  });
  const input = {
    datasourceName: "markdown",
    source: { type: "directory", path: folder } as const,
    pluginConfig: { broughtByOthers: ["Old.mbox", "chats", "club"] },
  };
  const { result } = await runInThread(vault, input, ({ type }, port) => {
    if (type === "commit-gate-request") port.postMessage({ type: "commit-gate-proceed" });
  });
  expect(result.data.success).toBe(true);
  const [copy] = globSync(join(vault.folder, "datastores/*/events/*/data/notes"));
  const files = globSync("**/*.*", { cwd: copy! });
  expect(files.sort()).toEqual(["Home.md", "club/tea.png", "cups/tea.png", "old/Old.mbox"]);
});
