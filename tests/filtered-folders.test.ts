/*
 * Checks that an action on a filtered view reaches only the entries that match, and not the rest
 * of their folders. Five small files are imported once, and the same selection is then exported,
 * packed, asked about and collected, first in the tree and later in the table. The files that
 * don't match carry telltale words, whose absence from the results is the proof.
 */
import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { beginImport } from "./support/begin-import.ts";
import { importNotes } from "./support/import-notes.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

it("Whoever filters a folder and selects all takes only what was found", { timeout: 120_000 }, async () => {
  const folder = tempFolder();
  const output = join(folder, "output");
  mkdirSync(output);
  const dialogs = join(folder, "dialogs.json");
  writeFileSync(dialogs, JSON.stringify({ "Where should the export go?": [output] }));
  const application = startApplication({ environment: { KESTRUNE_E2E_DIALOGS: dialogs } });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  // “harbour” occurs only in boat and rent. The diary lies right beside them and the aunt's letter
  // one folder deeper, so taking the whole folder would give them away.
  writeFiles(join(folder, "Papers"), {
    "Letters/boat.txt": "The boat lies in the harbour.",
    "Letters/rent.txt": "The harbour office wants its rent by letter.",
    "Letters/diary.txt": "My PIN is 4711.",
    "Letters/old/aunt.txt": "Dear aunt",
    "jam.txt": "Jam is ready, says a letter to the office",
  });
  await beginImport(ada, "filesystem");
  await ada.find("heading", /^Import from/);
  await ada.drop(join(folder, "Papers"));
  await ada.click("button", "Import");
  await ada.read("Added 5 files");

  // The tree needs the focus before Control+A, or the keys would go elsewhere. The count is 2
  // although the folder Letters is shown as well, so only finds are counted. Shift+F10 opens the
  // menu by keyboard, which leaves the selection as it is.
  const choose = async (what: string) => {
    await ada.page.evaluate(() => {
      window.location.hash = "#/browse?filter=harbour";
    });
    await ada.find("treeitem", /^boat/);
    await (await ada.find("tree", "Entries")).focus();
    await ada.press("Control+A");
    await ada.read("2 selected");
    await ada.press("Shift+F10");
    await ada.click("menuitem", what);
  };
  const pack = async () => {
    await ada.click("button", "Pack");
    await ada.click("button", "Open");
    // Waits for the opened pack, so that the text of the page is read when it is there.
    await ada.find("button", "Copy the text");
  };
  await choose("Export");
  await ada.click("button", "Choose folder");
  await ada.read(output);
  await ada.click("button", "Export");
  await ada.read("2 documents");
  const names = readdirSync(output, { recursive: true, encoding: "utf8" }).join();
  expect(names).toMatch(/boat.*rent/);
  expect(names).not.toMatch(/diary|aunt|jam/);

  await choose("Pack for an AI program");
  await pack();
  await ada.read("The harbour office wants its rent by letter.");
  // The line before has found a text of the pack, so this can't pass merely because the page is
  // still empty.
  expect(await ada.page.evaluate(() => document.body.textContent)).not.toMatch(/4711|Dear aunt/);

  await choose("Ask about this");
  await ada.find("button", /boat/);
  await ada.find("button", /rent/);
  // Neither folder may be attached in place of its files. The pattern lets a button pass that says
  // Papers is up to date, as that is only a notice.
  expect(await ada.examine("button", /Letters|Papers(?! is up to date)/)).toBeUndefined();

  // A folder by itself stands for the same.
  await ada.page.evaluate(() => {
    window.location.hash = "#/browse?filter=harbour";
  });
  await ada.click("treeitem", /^Letters/, "right");
  await ada.click("menuitem", "Add to a collection");
  await ada.read("Add 2 entries to a collection");
  await ada.press("Escape");

  // In a table, what was found in a folder stands by itself.
  const openTable = async (params: string) => {
    // The function runs inside the page and can't see `params`, so the address is handed over as
    // an argument.
    await ada.page.evaluate((hash) => {
      window.location.hash = hash;
    }, `#/browse?view=table&${params}`);
    // Waits for a row that belongs to the wanted view: a found file when filtering, a group when
    // grouping.
    await ada.find("gridcell", params.startsWith("filter") ? /^rent/ : /^Papers/);
    await (await ada.find("grid", "Entries")).focus();
    await ada.press("Control+A");
  };
  // Both words occur in rent and in jam, in different order, so the finds come from a folder and
  // from the top level.
  await openTable("filter=office letter");
  await ada.read("2 selected");
  await ada.press("Shift+F10");
  await ada.click("menuitem", "Pack for an AI program");
  await pack();
  await ada.read("The harbour office wants its rent by letter.");
  expect(await ada.page.evaluate(() => document.body.textContent)).not.toMatch(/4711|Dear aunt/);

  // A closed group stands for its rows.
  await importNotes(ada, "Garden", { "Roses.md": "Cut them in March" });
  await openTable("group=datastoreId");
  // Only two closed groups are on screen, but they stand for the five files of Papers and the one
  // note of Garden.
  await ada.read("6 selected");
  await ada.press("Shift+F10");
  await ada.click("menuitem", "Export");
  await ada.click("button", "Choose folder");
  await ada.read(output);
  await ada.click("button", "Export");
  await ada.read("6 documents");
});
