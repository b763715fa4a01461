import { cpSync, renameSync, rmSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { writeFiles } from "../../framework/testing/write-files.ts";
import {
  createTestVault,
  importInThread,
  runInThread,
  type TestVault,
} from "../../pipeline/testing/import-worker-run.ts";
import { paragraph, writeDocx } from "../../plugins/word/testing/write-docx.ts";

const KINDS = { markdown: ".md", word: ".docx", otter: ".txt", "otter-docx": "_otter_ai.docx" };
const WHOLE = ["Home/Rent", "Home/Rye", "Plan", "Work/Offer", "Work/Talk", "Work/Trip", "Work/Trips/Oslo"];

let vault: TestVault;
beforeEach(async () => {
  vault = await createTestVault();
});

describe.each(Object.keys(KINDS) as (keyof typeof KINDS)[])("a folder of the kind %s", (kind) => {
  // Transcripts are exports, which take nothing away.
  const isFollowed = !kind.startsWith("otter");
  const pathOf = (name: string) => join(vault.folder, name);
  async function write(folder: string, names: readonly string[], text = "First"): Promise<void> {
    for (const name of names) {
      const path = pathOf(`${folder}/${name}${KINDS[kind]}`);
      const said = `${text} of ${name}`;
      if (path.endsWith(".docx")) await writeDocx(path, paragraph(said));
      else writeFiles("/", { [path]: said });
    }
  }
  const remove = (name: string) => rmSync(pathOf(name + KINDS[kind]));

  /** The texts of all entries, and the numbers by which the vault knows these. */
  function entries(): Readonly<Record<string, number>> {
    const rows = vault.client.db.all<{ id: number; text: string }>(`
      SELECT entry._id AS id, part.content AS text FROM block AS part JOIN block AS entry ON entry._id = part.container
      WHERE entry.is_entry ORDER BY text`);
    return Object.fromEntries(rows.map(({ id, text }) => [text, id]));
  }
  const texts = (names: readonly string[], text = "First") => names.map((name) => `${text} of ${name}`);

  async function update(chosen: string | readonly string[], datastoreId?: string) {
    const paths =
      typeof chosen === "string" ? pathOf(chosen) : chosen.map((name) => pathOf(name + KINDS[kind]));
    const { datastoreGuid, statistics } = await importInThread(vault, kind, paths, datastoreId);
    return { id: datastoreGuid!, kept: statistics.missingParts?.count ?? 0 };
  }

  it("is only a piece of its source if it lies within that", async () => {
    await write("Notes", WHOLE);
    const { id } = await update("Notes");
    const first = entries();
    expect(Object.keys(first)).toEqual(texts(WHOLE));
    remove("Notes/Work/Offer");
    await write("Notes", ["Work/Sale"]);
    expect((await update("Notes/Work", id)).kept).toBeGreaterThan(0);
    expect(entries()).toEqual({ ...first, "First of Work/Sale": expect.any(Number) });
    await update("Notes", id);
    expect(Object.keys(entries()).sort()).toEqual(
      texts([...WHOLE.filter((name) => !isFollowed || name !== "Work/Offer"), "Work/Sale"]).sort(),
    );
  });

  it("is the source's own at its place, however little of it is left", async () => {
    await write("Notes", WHOLE);
    const { id } = await update("Notes");
    rmSync(pathOf("Notes/Work"), { recursive: true });
    expect((await update("Notes", id)).kept > 0).toBe(!isFollowed);
    expect(Object.keys(entries())).toEqual(texts(isFollowed ? ["Home/Rent", "Home/Rye", "Plan"] : WHOLE));
  });

  it.runIf(isFollowed)(
    "becomes the place of its source only once that is gone from the former one",
    async () => {
      await write("Notes", WHOLE);
      const { id } = await update("Notes");
      const first = entries();
      cpSync(pathOf("Notes"), pathOf("Copy"), { recursive: true });
      await write("Copy", ["Home/Rent"], "Second");
      remove("Copy/Work/Offer");
      await update("Copy", id);
      const { "First of Home/Rent": rent, ...others } = first;
      const second: typeof first = { ...others, "Second of Home/Rent": rent! };
      expect(entries()).toEqual(second);
      renameSync(pathOf("Copy"), pathOf("Moved"));
      rmSync(pathOf("Notes"), { recursive: true });
      await update("Moved", id);
      remove("Moved/Work/Talk");
      await update("Moved", id);
      const { "First of Work/Talk": _, ...left } = second;
      expect(entries()).toEqual(left);
    },
  );

  it("replaces nothing when another folder is imported automatically, also while its own is gone", async () => {
    await write("Notes", ["Plan"]);
    const { id } = await update("Notes");
    const before = entries();
    rmSync(pathOf("Notes"), { recursive: true });
    await write("Other", ["Plan"], "Second");
    const { result } = await runInThread(
      vault,
      {
        datasourceName: kind,
        datastoreId: id,
        importType: "auto",
        source: { type: "directory", path: pathOf("Other") },
      },
      ({ type }, port) => {
        if (type === "commit-gate-request") port.postMessage({ type: "commit-gate-proceed" });
      },
    );
    expect(result.data.success).toBe(true);
    expect(entries()).toEqual({ ...before, "Second of Plan": expect.any(Number) });
  });

  it("keeps the documents that a Mac has moved to iCloud", async () => {
    await write("Notes", WHOLE);
    const { id } = await update("Notes");
    const before = entries();
    for (const name of WHOLE.filter((name) => name !== "Plan")) {
      const path = pathOf(`Notes/${name}${KINDS[kind]}`);
      renameSync(path, join(dirname(path), `.${basename(path)}.icloud`));
    }
    const folder = isFollowed ? "Moved" : "Notes";
    if (folder !== "Notes") renameSync(pathOf("Notes"), pathOf(folder));
    await update(folder, id);
    expect(entries()).toEqual(before);
  });

  it.each([
    ["Others", ["Plan", "Tale", "Song"]],
    ["Others/Work", ["Offer", "Talk", "Trip"]],
    ["Yours", WHOLE],
  ])("takes nobody's name if it comes from elsewhere, and is known again: %s", async (folder, names) => {
    await write("Notes", WHOLE);
    const { id } = await update("Notes");
    const first = entries();
    await write(folder, names, "Second");
    for (const _ of ["the first time", "again"]) {
      await update(folder, id);
      const second = texts(names, "Second").map((text) => [text, expect.any(Number)]);
      expect(entries()).toEqual({ ...first, ...Object.fromEntries(second) });
    }
    await update("Notes", id);
    expect(Object.keys(entries())).toHaveLength(WHOLE.length + names.length);
  });

  if (!isFollowed) return;
  it("knows a document again that was filed and edited, but no other of its name", async () => {
    const letter = "Write it in the inbox, file it later, and go on writing";
    await write("Notes", WHOLE);
    await write("Notes", ["Inbox/Letter"], letter);
    const { id } = await update("Notes");
    const { [`${letter} of Inbox/Letter`]: known, "First of Plan": _, ...others } = entries();
    for (const name of ["Inbox/Letter", "Plan"]) remove(`Notes/${name}`);
    await write("Notes", ["Work/Letter (1)"], `${letter} there`);
    await write("Notes", ["Home/Plan"], "Quite another one, with nothing");
    await update("Notes", id);
    const plan = entries()["Quite another one, with nothing of Home/Plan"];
    expect(entries()).toEqual({
      ...others,
      [`${letter} there of Work/Letter (1)`]: known,
      "Quite another one, with nothing of Home/Plan": plan,
    });
    expect(plan).toBeGreaterThan(WHOLE.length);
  });

  describe("with single documents chosen", () => {
    it("has those that lie in it once, for as long as they do", async () => {
      await write("Notes", WHOLE);
      const { id } = await update("Notes");
      await write("Notes", ["Work/Offer", "Work/Sale"], "Second");
      await update(["Notes/Work/Offer", "Notes/Work/Sale"], id);
      const second = entries();
      expect(Object.keys(second)).toHaveLength(WHOLE.length + 1);
      expect((await update("Notes", id)).kept).toBe(0);
      expect(entries()).toEqual(second);
      for (const name of ["Offer", "Sale"]) remove(`Notes/Work/${name}`);
      await update("Notes", id);
      expect(Object.keys(entries())).toEqual(texts(WHOLE.filter((name) => name !== "Work/Offer")));
    });

    it("replaces none from elsewhere by one that it gets later", async () => {
      await write("Notes", WHOLE);
      const { id } = await update("Notes");
      await write("Others", ["Letter"], "Second");
      await update(["Others/Letter"], id);
      const before = entries();
      await write("Notes", ["Letter"], "Third");
      await update("Notes", id);
      await update(["Others/Letter"], id);
      expect(entries()).toEqual({ ...before, "Third of Letter": expect.any(Number) });
    });

    it("takes in one that was moved into it", async () => {
      await write("Notes", WHOLE);
      const { id } = await update("Notes");
      const letter = "A letter is known again by what it says, if that is long enough. ".repeat(4);
      await write("Others", ["Letter"], letter);
      await update(["Others/Letter"], id);
      const before = entries();
      renameSync(pathOf(`Others/Letter${KINDS[kind]}`), pathOf(`Notes/Work/Letter${KINDS[kind]}`));
      expect((await update("Notes", id)).kept).toBe(0);
      expect(entries()).toEqual(before);
      remove("Notes/Work/Letter");
      await update("Notes", id);
      expect(Object.keys(entries())).toEqual(texts(WHOLE));
    });

    it("is known again if most of it was chosen before", async () => {
      await write("Notes", WHOLE);
      const { id } = await update(WHOLE.slice(1).map((name) => `Notes/${name}`));
      await update("Notes", id);
      const before = entries();
      expect(Object.keys(before)).toEqual(texts(WHOLE));
      await write("Notes", ["Work/Sale"]);
      await update("Notes", id);
      expect(entries()).toEqual({ ...before, "First of Work/Sale": expect.any(Number) });
    });
  });
});
