/*
 * Drives the application through two runs on one user data folder, to check that the room held by
 * deleted sources can be won back. The first run imports two sources, then deletes one through the
 * window with its files and the other by a direct request that keeps them. Between the runs the
 * vault's database is blown up from outside; the second run clears the leftover folder and shrinks
 * the database from the settings. The order counts, because each run builds on what the steps
 * before it left on the disk.
 */
import { existsSync, globSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import Database from "better-sqlite3";
import { expect, it } from "vitest";
import { DatastoreIpcChannel } from "../shared/channels/datastore.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { ask } from "./support/ask.ts";
import { importNotes } from "./support/import-notes.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

const MEGABYTE = 1e6;

it("A vault gives back what deleted sources have left, in its folder and in its database", {
  timeout: 120_000,
}, async () => {
  const userDataFolder = join(tempFolder(), "user-data");
  const first = startApplication({ userDataFolder });
  let ada = new Person(await first.mainPage());
  await settleIn(ada);
  const listSources = () => globSync(join(userDataFolder, "vaults-data/*/datastores/*"));
  for (const name of ["Diary", "Letters"]) {
    await importNotes(ada, name, { "monday.md": "We sailed to the old harbour and had soup." });
  }
  await ada.click("link", /^Diary/, "right");
  await ada.click("menuitem", "Delete");
  await ada.click("button", "Delete source");
  await ada.read("Deleted “Diary”");
  // An empty rest shows that the folder of “Diary” went with its source.
  const [letters, ...others] = listSources();
  expect(others).toEqual([]);

  // A source lies in vaults-data/<vault>/datastores/<source>, so two steps up is the vault's
  // folder, and its name is the vault's id.
  const vaultId = basename(join(letters!, "../.."));
  // Earlier versions let one keep the files.
  const request = { vaultId, datastoreGuids: [basename(letters!)], deleteFiles: false };
  await ask(ada.page, DatastoreIpcChannel.BULK_DELETE, request);
  await until(async () => !(await ada.examine("link", /^Letters 1/)));
  await ada.page.browser().close();
  // The file may only be opened here once the process is gone: VACUUM fails while another
  // connection holds a lock on the database.
  await first.ended;
  const database = join(userDataFolder, `config/vaults/${vaultId}/${vaultId}.db`);
  leaveFreeSpace(database, 150 * MEGABYTE);

  ada = new Person(await startApplication({ userDataFolder }).mainPage());
  await ada.click("link", "Settings");
  await ada.click("link", "Your data");
  await ada.read("Files of deleted sources");
  await ada.find("button", "Show in folder");
  await ada.click("button", "Delete them");
  // The digit tells this confirming button from “Delete them”.
  await ada.click("button", /^Delete \d/);
  await ada.read("Freed");
  expect(existsSync(letters!)).toBe(false);

  await ada.click("button", "Shrink the database");
  await ada.read("of room on the drive");
  await ada.click("button", "Shrink the database");
  // 150 million bytes were left free, so the figure begins with 15, whatever digits follow.
  await ada.read("Freed 15");
  expect(statSync(database).size).toBeLessThan(20 * MEGABYTE);
  await ada.read("There is nothing to clear.");
});

/** In a database as they were made once, which can't become smaller by itself. */
function leaveFreeSpace(path: string, bytes: number): void {
  // A changed auto_vacuum takes effect only through the VACUUM after it. Dropping the table then
  // puts its pages on SQLite's list of free pages, and the file keeps its size.
  const database = new Database(path);
  database.exec(`
    PRAGMA journal_mode = DELETE;
    PRAGMA auto_vacuum = NONE;
    VACUUM;
    CREATE TABLE ballast AS SELECT zeroblob(${bytes});
    DROP TABLE ballast`);
  database.close();
}
