/*
 * Checks what happens to vaults whose folder is out of reach for a while. Renaming a folder stands
 * for an unplugged drive, and an empty folder put in its place for a locked one. In both cases
 * nothing may be written where the real folder used to be, and what couldn't be deleted has to be
 * deleted once the folder is back. File dialogs are answered from a JSON file named in the
 * environment, and a second start on the same user data shows what was remembered.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { beginChatGptImport, beginImport } from "./support/begin-import.ts";
import { writeChatGptExport } from "./support/chatgpt-export.ts";
import { importNotes } from "./support/import-notes.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

it("A vault that is deleted while its drive is unplugged leaves nothing on it, nor in the application", {
  timeout: 120_000,
}, async () => {
  const computer = tempFolder();
  const drive = join(computer, "USB");
  const folder = join(drive, "Letters");
  mkdirSync(folder, { recursive: true });
  // A file that the vault did not create. It must be the one thing left in the folder at the end.
  writeFileSync(join(folder, "mine.txt"), "Dear Ada");
  const dialogs = join(computer, "dialogs.json");
  // Sets the answer to the next folder dialog. The file is rewritten between two dialogs, so the
  // vault and the export can get different folders.
  const choose = (path: string) => writeFileSync(dialogs, JSON.stringify({ "Select Folder": [path] }));
  const environment = { KESTRUNE_E2E_DIALOGS: dialogs };
  const first = startApplication({ environment });
  let ada = new Person(await first.mainPage());
  await settleIn(ada);
  await ada.click("button", "Vault: My Vault");
  await ada.click("menuitem", "New vault");
  await ada.fill("Name", "Letters");
  choose(folder);
  await ada.click("button", "Choose folder");
  await ada.read(folder);
  await ada.click("button", "Create vault");
  await ada.find("button", "Vault: Letters");
  // An unusual name, so that wherever it turns up later it must be a trace of this import.
  choose(join(computer, "exportquokka"));
  writeChatGptExport(join(computer, "exportquokka"), 3);
  await beginChatGptImport(ada);
  await ada.click("button", "Choose folder");
  await ada.click("button", "Import");
  await ada.read("and 1 file");
  expect(readdirSync(join(folder, "datastores"))).toHaveLength(1);

  const readWindow = () => ada.page.evaluate(() => JSON.stringify(localStorage));
  // Shows that the window does remember the name. Without this, its absence after the deletion
  // would prove nothing.
  expect(await readWindow()).toContain("exportquokka");

  // The whole drive disappears, so not even the parent of the vault's folder exists any more.
  renameSync(drive, `${drive}, unplugged`);
  await ada.page.evaluate(() => {
    window.location.hash = "#/vaults";
  });
  await ada.click("button", "More about Letters");
  await ada.click("menuitem", "Delete");
  await ada.read("Its schedules end with that.");
  await ada.click("radio", "Delete everything in it");
  await ada.click("textbox", /Letters/);
  await ada.type("Letters");
  await ada.click("button", "Delete vault");
  await ada.read(`Deleted “Letters”, but for its files in ${folder}, which can’t be reached.`);
  // Deleting may not create the missing path again, which on a real computer would leave a folder
  // where the drive gets mounted.
  expect(existsSync(drive)).toBe(false);
  await expect.poll(readWindow).not.toContain("exportquokka");
  // Ends at once, so the deletion that is still due must already have been noted on disk.
  first.process.kill("SIGKILL");
  await first.ended;

  renameSync(`${drive}, unplugged`, drive);
  const { userDataFolder } = first;
  ada = new Person(await startApplication({ userDataFolder, environment }).mainPage());
  await ada.find("button", "Vault: My Vault");
  // Polled, since the cleaning up happens some time after the start. The vault's own files go and
  // the person's stays.
  await expect.poll(() => readdirSync(folder)).toEqual(["mine.txt"]);
  // Files are read as bytes and searched as such, so databases and other binary files are covered
  // as well as text.
  const findTraces = () =>
    readdirSync(join(userDataFolder, "config"), { recursive: true, withFileTypes: true })
      // For a week, this log tells which folders were chosen, for whatever.
      .filter((entry) => entry.isFile() && !entry.name.startsWith("audit-"))
      .map(({ parentPath, name }) => join(parentPath, name))
      .filter((path) => readFileSync(path).includes("exportquokka"));
  await expect.poll(findTraces, { timeout: 20_000 }).toEqual([]);
});

it("While the folder of a vault is locked, nothing comes into the empty one in its place, and what is deleted goes later", {
  timeout: 120_000,
}, async () => {
  const computer = tempFolder();
  const folder = join(computer, "Private");
  mkdirSync(folder);
  const dialogs = join(computer, "dialogs.json");
  writeFileSync(dialogs, JSON.stringify({ "Select Folder": [folder] }));
  const environment = { KESTRUNE_E2E_DIALOGS: dialogs };
  const first = startApplication({ environment });
  const before = new Person(await first.mainPage());
  await settleIn(before);
  await before.click("button", "Vault: My Vault");
  await before.click("menuitem", "New vault");
  await before.fill("Name", "Letters");
  await before.click("button", "Choose folder");
  await before.read(folder);
  await before.click("button", "Create vault");
  await before.find("button", "Vault: Letters");
  // Closes the window the regular way and waits for the end, so that the folder is not renamed
  // while still in use.
  await before.page.close({ runBeforeUnload: true });
  await first.ended;
  // The folder exists but is empty, so checking whether the path exists isn't enough to notice
  // that the vault is out of reach.
  renameSync(folder, `${folder}, locked`);
  mkdirSync(folder);

  const { userDataFolder } = first;
  const second = startApplication({ userDataFolder, environment });
  const ada = new Person(await second.mainPage());
  await ada.read("The folder of “Letters” can’t be reached");
  await ada.click("button", "Close");
  const notes = join(computer, "Notes");
  writeFiles(notes, { "bob.md": "Dear Bob" });
  await beginImport(ada, "markdown");
  await ada.drop(notes);
  await ada.click("button", "Import");
  await ada.read("connect or unlock it and try again.");
  // The import failed and left nothing behind, neither files nor folders.
  expect(readdirSync(folder)).toEqual([]);
  // Removes empty folders alone and would throw otherwise. It has to go first to make room for the
  // real one.
  rmdirSync(folder);
  renameSync(`${folder}, locked`, folder);
  // The import is still open with its files, so after unlocking the same button is enough.
  await ada.click("button", "Import");
  await ada.read("Added");

  // This time no empty folder takes its place: the path is missing altogether.
  renameSync(folder, `${folder}, locked`);
  await ada.click("link", /^Notes/, "right");
  await ada.click("menuitem", "Delete");
  await ada.click("button", "Delete source");
  await ada.read("but for its files in the vault’s folder, which can’t be reached.");
  second.process.kill("SIGKILL");
  await second.ended;
  renameSync(`${folder}, locked`, folder);
  // The files of the deleted source are still there, which shows that the next start is what
  // removes them.
  expect(readdirSync(join(folder, "datastores"))).toHaveLength(1);
  await startApplication({ userDataFolder, environment }).mainPage();
  await expect.poll(() => readdirSync(join(folder, "datastores")), { timeout: 20_000 }).toEqual([]);
});

it("A vault comes back to the list with its locked folder, and the files in its inbox outlive it", {
  timeout: 120_000,
}, async () => {
  const computer = tempFolder();
  const folder = join(computer, "Private");
  mkdirSync(folder);
  const dialogs = join(computer, "dialogs.json");
  writeFileSync(dialogs, JSON.stringify({ "Select Folder": [folder] }));
  const application = startApplication({ environment: { KESTRUNE_E2E_DIALOGS: dialogs } });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  await ada.click("button", "Vault: My Vault");
  await ada.click("menuitem", "New vault");
  await ada.fill("Name", "Taxes");
  await ada.click("button", "Choose folder");
  await ada.read(folder);
  await ada.click("button", "Create vault");
  await ada.find("button", "Vault: Taxes");
  await importNotes(ada, "Notes", { "a.md": "Dear Ada" });
  // Opens the deletion dialog and leaves the choice to the caller: the first time the vault is
  // just taken off the list, the second time everything goes.
  const beginDeletion = async () => {
    await ada.page.evaluate(() => {
      window.location.hash = "#/vaults";
    });
    await ada.click("button", "More about Taxes");
    await ada.click("menuitem", "Delete");
  };
  await beginDeletion();
  await ada.click("button", "Remove from list");
  // The removed vault is offered again, as its files were left alone.
  await ada.read("Also on this computer");

  renameSync(folder, `${folder}, locked`);
  mkdirSync(folder);
  // Adding it while an empty folder is in its place must fail with a message, and must not set up
  // a new vault there.
  await ada.click("button", "Add Taxes");
  await ada.click("button", "Add vault");
  await ada.read("The folder of “Taxes” can’t be reached");
  expect(readdirSync(folder)).toEqual([]);
  rmdirSync(folder);
  renameSync(`${folder}, locked`, folder);
  await ada.click("button", "Try again");
  await ada.find("button", "Vault: Taxes");

  // Put straight into the inbox, past the application, as a file that has not been imported yet.
  writeFiles(folder, { "Inbox/takeout.zip": "" });
  await beginDeletion();
  await ada.click("radio", "Delete everything in it");
  await ada.click("textbox", /Taxes/);
  await ada.type("Taxes");
  await ada.click("button", "Delete vault");
  await ada.read(`Deleted “Taxes”. 1 file is still in its inbox: ${folder}/Inbox`);
  // A recursive listing names folders as well as files, so these two entries mean that everything
  // else of the vault is gone.
  await expect.poll(() => readdirSync(folder, { recursive: true })).toEqual(["Inbox", "Inbox/takeout.zip"]);
});
