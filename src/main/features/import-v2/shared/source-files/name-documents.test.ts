import { cpSync, renameSync, rmSync } from "node:fs";
import { basename, join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { writeFiles } from "../../framework/testing/write-files.ts";
import { createTestVault, importInThread, type TestVault } from "../../pipeline/testing/import-worker-run.ts";
import { paragraph, writeDocx } from "../../plugins/word/testing/write-docx.ts";
import { textAt, tinyPdf } from "../pdf/testing/tiny-pdf.ts";
import { readNotedFiles, SOURCE_FILES_KEY } from "./noted-files.ts";

const LETTER = ["We offer rye of last summer", "It costs two a sack", "Yours, Ann"];

const KINDS = {
  pdf: async (path: string, texts: readonly string[]) =>
    writeFiles("/", {
      [path]: tinyPdf([texts.map((text, line) => textAt(50, 700 - 60 * line, `${text}.`)).join("")]),
    }),
  word: (path: string, texts: readonly string[]) =>
    writeDocx(path, texts.map((text) => paragraph(text)).join("")),
  markdown: async (path: string, texts: readonly string[]) => writeFiles("/", { [path]: texts.join("\n\n") }),
};
const ENDINGS = { pdf: ".pdf", word: ".docx", markdown: ".md" };

let vault: TestVault;
let datastoreId: string | undefined;
/** What the last update has named as such. */
let kept: readonly string[] | undefined;
beforeEach(async () => {
  vault = await createTestVault();
  datastoreId = undefined;
});

describe.each(["pdf", "word", "markdown"] as const)("of the kind %s", (kind) => {
  const pathOf = (name: string) => join(vault.folder, "files", name + ENDINGS[kind]);
  const write = (name: string, ...texts: readonly string[]) => KINDS[kind](pathOf(name), texts);

  async function choose(...names: readonly string[]) {
    const { datastoreGuid, statistics } = await importInThread(vault, kind, names.map(pathOf), datastoreId);
    datastoreId = datastoreGuid;
    kept = statistics.missingParts?.names;
    return statistics.activity;
  }

  /** By their numbers, which stay with a document whatever it is called: its title, and its last text. */
  function documents(): Readonly<Record<number, readonly [title: string, text: string]>> {
    const rows = vault.client.db.all<{ id: number; title: string; text: string }>(`
      SELECT _id AS id, content AS title, (
        SELECT content FROM block AS part WHERE part.container = block._id ORDER BY sequence DESC LIMIT 1
      ) AS text FROM block WHERE is_entry ORDER BY _id`);
    return Object.fromEntries(
      rows.map(({ id, title, text }) => [id, [basename(title, ENDINGS[kind]), text]]),
    );
  }
  const texts = () =>
    Object.values(documents()).map(([, text]) => text.replace(/.*(?=(?:January|February|Yours))/s, ""));

  /** As in older vaults. */
  const forgetPlaces = () =>
    vault.client.db.run(
      "DELETE FROM datastore_metadata WHERE key = (SELECT _id FROM datastore_metadata_keys WHERE key = ?)",
      SOURCE_FILES_KEY,
    );

  it("has February's bill beside January's", async () => {
    await write("January/invoice", "Rye", "Due in January");
    await write("February/invoice", "Rye", "Due in February");
    await choose("January/invoice");
    const before = documents();
    await choose("February/invoice");
    expect(documents()).toMatchObject(before);
    expect(texts()).toEqual([expect.stringContaining("January"), expect.stringContaining("February")]);
    expect(await choose("January/invoice")).toMatchObject({
      blocksAdded: 0,
      blocksModified: 0,
      blocksDeleted: 0,
    });
  });

  it.each([
    { place: "in its place", isGone: false, count: 2 },
    { place: "gone", isGone: true, count: 1 },
  ])("knows a report that was downloaded again, with the first one $place", async ({ isGone, count }) => {
    await write("report", ...LETTER);
    await choose("report");
    const before = documents();
    if (isGone) rmSync(pathOf("report"));
    await write("report (1)", ...LETTER, "The second text");
    await choose("report (1)");
    expect(Object.keys(documents())).toHaveLength(count);
    const [id] = Object.keys(before);
    expect(documents()[Number(id)]![0]).toBe("report");
    expect(documents()[Number(id)]![1]).toContain(isGone ? "second" : "Ann");
  });

  it("follows an edited document whose folder was renamed", async () => {
    await write("old/offer", ...LETTER);
    await choose("old/offer");
    const [id] = Object.keys(documents());
    renameSync(join(vault.folder, "files/old"), join(vault.folder, "files/new"));
    await write("new/offer", ...LETTER, "Edited");
    await choose("new/offer");
    expect(documents()).toEqual({ [id!]: ["offer", expect.stringContaining("Edited")] });
  });

  // The window hands over the PDF files of a folder.
  it.skipIf(kind === "pdf")(
    "follows chosen documents into a copied or renamed folder that is chosen",
    async () => {
      const folder = (name: string) => join(vault.folder, "files", name);
      const update = (name: string) => importInThread(vault, kind, folder(name), datastoreId);
      await write("old/offer", ...LETTER);
      await write("old/plan", "Grow rye");
      await choose("old/offer", "old/plan");
      const before = documents();
      cpSync(folder("old"), folder("copy"), { recursive: true });
      await update("copy");
      expect(documents()).toEqual(before);
      renameSync(folder("old"), folder("new"));
      await write("new/offer", ...LETTER, "Edited");
      await write("new/sale", "Sell rye");
      await update("new");
      const [offer, plan, sale] = Object.entries(documents());
      expect([offer![0], plan![0]]).toEqual(Object.keys(before));
      expect(offer![1][1]).toContain("Edited");
      expect(sale![1][1]).toContain("Sell");
      expect(Object.keys(documents())).toHaveLength(3);
    },
  );

  it.skipIf(kind === "pdf")("has each once when its folder is chosen in an older vault", async () => {
    await write("a/letter", ...LETTER);
    await write("b/letter", "Quite another one", "Yours, Bob");
    await choose("a/letter", "b/letter");
    const before = documents();
    forgetPlaces();
    await importInThread(vault, kind, join(vault.folder, "files"), datastoreId);
    expect(documents()).toEqual(before);
  });

  it("knows each of three of one name, of which one came later", async () => {
    for (const name of ["a", "b", "c"]) await write(`${name}/plan`, `Plan of ${name}`, "Grow rye");
    await choose("a/plan", "b/plan");
    await choose("c/plan");
    expect(kept?.toSorted()).toEqual(["a/plan", "b/plan"]);
    const before = documents();
    expect(Object.keys(before)).toHaveLength(3);
    await write("b/plan", "Plan of b", "Grow oats");
    await choose("b/plan");
    expect(Object.keys(documents())).toEqual(Object.keys(before));
    expect(await choose("a/plan", "b/plan", "c/plan")).toMatchObject({ blocksAdded: 0, blocksModified: 0 });
    expect(Object.keys(documents())).toEqual(Object.keys(before));
  });

  it("shows the new name of a renamed document, which stays the same", async () => {
    await write("scan", ...LETTER);
    await choose("scan");
    const [id] = Object.keys(documents());
    renameSync(pathOf("scan"), pathOf("Lease"));
    await choose("Lease");
    expect(documents()).toEqual({ [id!]: ["Lease", expect.anything()] });
  });

  it("goes by name and text where an older vault doesn't know the place", async () => {
    await write("a/letter", ...LETTER);
    await choose("a/letter");
    forgetPlaces();
    await write("b/letter", ...LETTER, "Edited");
    await write("b/letter (1)", ...LETTER, "Another");
    await choose("b/letter (1)");
    expect(Object.keys(documents())).toHaveLength(2);
    await choose("b/letter");
    expect(Object.keys(documents())).toHaveLength(2);
  });
});

it("notes where a file lies and what it holds, also if nothing has changed", async () => {
  const [first, copy, moved] = ["first/a.md", "copy/a.md", "moved/a.md"].map((path) =>
    join(vault.folder, path),
  );
  writeFiles(vault.folder, { "first/a.md": "One" });
  const { datastoreGuid } = await importInThread(vault, "markdown", [first!]);
  const placeAfter = async (path: string) => {
    await importInThread(vault, "markdown", [path], datastoreGuid);
    return readNotedFiles(vault.client.db, 1).map(({ name, path: noted }) => [name, noted]);
  };
  cpSync(first!, copy!);
  expect(await placeAfter(copy!)).toEqual([["a.md", first]]);
  rmSync(copy!);
  cpSync(first!, moved!);
  rmSync(first!);
  expect(await placeAfter(moved!)).toEqual([["a.md", moved]]);
});
