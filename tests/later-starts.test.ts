/*
 * Starts the application again on a user data folder that an earlier process has used, and checks
 * what has lasted and how a vault is shown that can't be opened. In the first test both processes
 * run at once. The others kill the first one and wait for its end before they change its files or
 * start the next. The last two also exchange a vault's database for one of an earlier version,
 * which they find by way of the vault's name.
 */
import { existsSync, globSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, it } from "vitest";
import { NavigationRendererChannel } from "../shared/channels/navigation.ts";
import { UserServiceIpcChannel } from "../shared/channels/users.ts";
import { migrationBackupPath } from "../src/main/database/vault/migration-backup-files.ts";
import { fillEarlyVault } from "../src/main/database/vault/migrations/testing/early-vault.ts";
import { earlyVault } from "../src/main/database/vault/migrations/testing/open-vault.ts";
import { vaultDatabasePath } from "../src/main/database/vault/probe-vault-database.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { ask } from "./support/ask.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { itOnDisplay, MAIN_WINDOW_TITLE, startApplication, startOnDisplay } from "./support/start.ts";
import { switchInboxOn } from "./support/switch-inbox-on.ts";
import { until } from "./support/until.ts";

itOnDisplay("A second start hands its link to the first, which comes forward", async () => {
  const { display, application, page } = await startOnDisplay();
  // With the window minimised no window is active, so the title that is awaited at the end shows
  // that the link brought it forward.
  display.minimizeActiveWindow();
  await display.waitForActiveWindow(undefined);

  // Listens before the second process starts and is awaited only after that has ended, so the
  // event can't be missed.
  const navigation = page.evaluate(
    (channel) => new Promise((resolve) => window.kestrune.on(channel, resolve)),
    NavigationRendererChannel.URL_NAVIGATION,
  );
  const second = startApplication({
    userDataFolder: application.userDataFolder,
    display: display.name,
    arguments: ["kestrune://open/letters?year=1998"],
  });
  // The second process has to end by itself and without an error. Its output is passed along to be
  // shown if the code is another.
  expect(await second.ended, second.output).toBe(0);
  expect(await navigation).toMatchObject({ route: "/letters", params: { year: "1998" } });
  await display.waitForActiveWindow(MAIN_WINDOW_TITLE);
});

it("What the user was told is saved is there after the application was killed", async () => {
  const killed = startApplication();
  const user = { userId: "default", displayName: "Ada" };
  const answer = await ask(await killed.mainPage(), UserServiceIpcChannel.UPDATE_USER_PROFILE, user);
  // Killed as soon as the answer is there and before it is even checked, so that no time is left
  // for writing things down afterwards.
  killed.process.kill("SIGKILL");
  expect(answer).toMatchObject({ success: true });
  await killed.ended;

  const page = await startApplication({ userDataFolder: killed.userDataFolder }).mainPage();
  expect(await ask(page, UserServiceIpcChannel.GET_USER_PROFILE, user)).toMatchObject({
    success: true,
    data: { user: { displayName: "Ada" } },
  });
});

it("What a page has removed leaves the browser's files also when the application was killed", {
  timeout: 120_000,
}, async () => {
  const killed = startApplication();
  const page = await killed.mainPage();
  await page.evaluate(() => localStorage.setItem("draft", "Where is my quokka?"));
  // Looks for the word in the raw bytes of the browser's storage files. The browser may remove a
  // file between the listing and the reading, hence the second look at whether it exists.
  const isInFiles = () =>
    globSync(join(killed.userDataFolder, "browser/Default/Local Storage/leveldb/*")).some(
      (file) => existsSync(file) && readFileSync(file).includes("quokka"),
    );
  // The browser writes localStorage to its files with a delay, so the word has to be waited for.
  // Without this the test could pass with nothing ever written.
  await expect.poll(isInFiles, { timeout: 30_000 }).toBe(true);
  await page.evaluate(() => localStorage.removeItem("draft"));
  killed.process.kill("SIGKILL");
  await killed.ended;
  // The item is gone for the page, but its bytes still lie in the files. This makes sure that it
  // is the next start that clears them.
  expect(isInFiles()).toBe(true);

  await startApplication({ userDataFolder: killed.userDataFolder }).mainPage();
  await expect.poll(isInFiles, { timeout: 30_000 }).toBe(false);
});

it("A vault whose drive is away is shown without it, and nothing is put in its place", async () => {
  const first = startApplication();
  const before = new Person(await first.mainPage());
  await settleIn(before);
  await switchInboxOn(before);
  const folder = globSync(join(first.userDataFolder, "vaults-data/vault-*"))[0]!;
  // It is made once the choice is saved.
  await until(() => existsSync(join(folder, "Inbox")));
  first.process.kill("SIGKILL");
  await first.ended;
  // The new name makes the path disappear as if the drive were gone, and keeps the contents to be
  // put back further down.
  renameSync(folder, `${folder}, unplugged`);

  const after = new Person(await startApplication({ userDataFolder: first.userDataFolder }).mainPage());
  await after.read("The folder of “My Vault” can’t be reached");
  await after.click("button", "Close");
  await after.click("link", "Imports");
  await after.read("This folder can’t be followed.");
  // Neither the start nor the visit to the imports may have made an empty folder at the old path.
  expect(existsSync(folder)).toBe(false);
  // Closing the dialog doesn't settle the matter: after a reload it is there again.
  await after.page.reload();
  await after.find("button", "Try again");
  // The folder has to be back before the click, since this try is the one that is expected to
  // work.
  renameSync(`${folder}, unplugged`, folder);
  await after.click("button", "Try again");
  await expect.poll(() => after.examine("dialog", /can’t be reached/)).toBeUndefined();
});

it("A vault that can't be brought up to date stays closed until that works, and the others open", async () => {
  const first = startApplication();
  const before = new Person(await first.mainPage());
  await settleIn(before);
  await before.click("button", "Vault: My Vault");
  await before.click("menuitem", "New vault");
  await before.fill("Name", "Letters");
  await before.click("button", "Create vault");
  await before.find("button", "Vault: Letters");
  first.process.kill("SIGKILL");
  await first.ended;
  const { userDataFolder } = first;
  // Both vaults were made by the running application, because putEarlyVault finds them by name in
  // its database.
  const mine = putEarlyVault(userDataFolder, "My Vault", 38);
  fillEarlyVault(mine);
  // unsafeMode lets better-sqlite3 write to the inner tables of a full-text index, which SQLite
  // may otherwise refuse. This vault has to open in the end in spite of the emptied table.
  mine.raw.unsafeMode().exec("DELETE FROM fts_block_config");
  mine.raw.close();
  // Left open, unlike the other vault, because the table in the way is dropped through this
  // connection while the application is running.
  const letters = putEarlyVault(userDataFolder, "Letters", 33);
  // In the way of version 34.
  letters.run("CREATE TABLE event_rewind (note TEXT)");

  const ada = new Person(await startApplication({ userDataFolder }).mainPage());
  await ada.read("This vault could not be brought up to date");
  await ada.read("The database says: no such column: datastore.");
  letters.run("DROP TABLE event_rewind");
  await ada.click("button", "Try again");
  // Letters was never filled, so once it is open it asks for first records. My Vault was filled
  // and shows its mail instead.
  await ada.read("Bring in your first records");

  await ada.click("button", "Vault: Letters");
  await ada.click("menuitemradio", "My Vault");
  await ada.find("link", /^Mail/);
});

it("A vault whose database is gone stays closed until its copy is put back", {
  timeout: 120_000,
}, async () => {
  const first = startApplication();
  const before = new Person(await first.mainPage());
  await settleIn(before);
  await before.click("button", "Vault: My Vault");
  await before.click("menuitem", "New vault");
  await before.fill("Name", "Letters");
  await before.click("button", "Create vault");
  await before.find("button", "Vault: Letters");
  first.process.kill("SIGKILL");
  await first.ended;
  const { userDataFolder } = first;
  const letters = putEarlyVault(userDataFolder, "Letters", 38);
  fillEarlyVault(letters);
  // The path is kept for the rename and for the check further down that no new database has
  // appeared there.
  const { name: file } = letters.raw;
  letters.raw.close();
  // Moved, not copied: the vault now has a backup where one is looked for, and no database. It is
  // closed before that, so that SQLite can bring everything into the one file.
  renameSync(file, migrationBackupPath(file));

  const dialogs = join(tempFolder(), "dialogs.json");
  writeFileSync(dialogs, JSON.stringify({ "Vault Database Missing": "OK" }));
  const environment = { KESTRUNE_E2E_DIALOGS: dialogs };
  // Putting the copy back makes the application start anew. With this entry the process is
  // expected to end with code 0 and to leave "again" in the file "starts", and the test then does
  // the next start itself.
  const entry = join(import.meta.dirname, "support/ending-when-relaunched.ts");
  const closing = startApplication({ userDataFolder, environment, entry });
  const ada = new Person(await closing.mainPage());
  await ada.read("This vault can’t be read");
  await ada.click("button", "Vault: Letters");
  await ada.click("menuitemradio", "My Vault");
  await ada.read("Bring in your first records");
  await ada.click("button", "Vault: My Vault");
  await ada.click("menuitemradio", "Letters");
  await ada.read("This vault can’t be read");
  await ada.find("button", "Rebuild the vault");
  // Opening the other vault and coming back must not have created an empty database in place of
  // the missing one.
  expect(existsSync(file)).toBe(false);
  await ada.click("button", /^Put back the copy of /);
  expect(await closing.ended, closing.output).toBe(0);
  await expect.poll(() => readFileSync(join(userDataFolder, "starts"), "utf8")).toBe("again");

  const after = new Person(await startApplication({ userDataFolder }).mainPage());
  await after.find("link", /^Mail/);
});

/** In place of the database that the vault has. */
function putEarlyVault(userDataFolder: string, name: string, version: number) {
  const actors = new Database(join(userDataFolder, "config/database/actors.db"), { readonly: true });
  // pluck gives the bare id instead of a row. There has to be a vault of that name, as the result
  // is used unchecked.
  const id = actors.prepare<[string], string>("SELECT id FROM vaults WHERE name = ?").pluck().get(name)!;
  actors.close();
  const path = vaultDatabasePath(userDataFolder, id);
  // The -wal and -shm files have to go along with the database, or SQLite would find the remains
  // of the old one beside the new. With force it doesn't matter if one of them isn't there.
  for (const ending of ["", "-wal", "-shm"]) rmSync(path + ending, { force: true });
  // Handed back open, so it is for the caller to close it.
  return earlyVault(version, path);
}
