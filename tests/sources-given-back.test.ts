/*
 * Exports a source as the files from which it was imported, once complete and once after a stored
 * copy was deleted. Two imports build up the source, the second with a newer version of one
 * notebook, so the export has to give back two files and not three. The loss is announced before
 * the export begins and again after it, while the remaining notebook is still written.
 */
import { globSync, mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { writeEnex } from "../src/main/features/import-v2/plugins/evernote/testing/write-enex.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { beginImport } from "./support/begin-import.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

it("A person gets back all notebooks of a source, and hears which one has no copy left", {
  timeout: 120_000,
}, async () => {
  const folder = tempFolder();
  const output = join(folder, "output");
  const dialogs = join(folder, "dialogs.json");
  mkdirSync(output);
  writeFileSync(dialogs, JSON.stringify({ "Where should the export go?": [output] }));
  const application = startApplication({ environment: { KESTRUNE_E2E_DIALOGS: dialogs } });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  // Writing under a name used before replaces the file, so the later Travel.enex is a newer
  // version of the same notebook.
  const write = (name: string, ...titles: string[]) => {
    const path = join(folder, name);
    writeFileSync(path, writeEnex(titles.map((title) => ({ title }))));
    return path;
  };
  await beginImport(ada, "evernote");
  await ada.drop(write("Travel.enex", "Rome"), write("Recipes.enex", "Soup", "Cake", "Bread"));
  await ada.click("button", "Import");
  await ada.read("Added 4 notes");
  await beginImport(ada, "evernote");
  // Rome is already in the source, so only Oslo counts as added.
  await ada.drop(write("Travel.enex", "Rome", "Oslo"));
  await ada.click("radio", /^Update “Evernote”/);
  await ada.click("button", "Update");
  await ada.read("Added 1 note");

  // Reads the message before the export starts, so a person has to learn of a missing copy while
  // there is still a choice.
  const giveBack = async (told: string) => {
    await ada.click("link", /^Evernote/, "right");
    await ada.click("menuitem", "Export");
    await ada.click("combobox", "Format");
    await ada.click("option", "As it was imported");
    await ada.read(told);
    await ada.click("button", "Choose folder");
    await ada.read(output);
    await ada.click("button", "Export");
  };
  await giveBack("The very files from which the source was imported.");
  await ada.read("Exported “Evernote”: 2 files");
  expect(readdirSync(join(output, "Evernote"))).toEqual(["Recipes.enex", "Travel.enex", "_package.json"]);

  // Deletes the stored copy behind the application's back. The pattern spares the test from
  // knowing the folders in between.
  for (const copy of globSync(join(application.userDataFolder, "vaults-data/**/data/Recipes.enex")))
    rmSync(copy);
  // The three entries are Soup, Cake and Bread: their number is still known without the file.
  const lost = "No copy is left of “Recipes.enex” (3 entries).";
  await giveBack(lost);
  await ada.read(`1 file is missing. ${lost}`);
  // The second export gets a folder of its own beside the first, and the lost notebook is simply
  // absent from it.
  expect(readdirSync(join(output, "Evernote-2"))).toEqual(["Travel.enex", "_package.json"]);
});
