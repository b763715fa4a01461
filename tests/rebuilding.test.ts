/*
 * Damages, removes or moves the files of a vault and checks that a rebuild brings back its
 * sources, projects, tags and kept texts. A test fills a vault, ends the application so that its
 * files stay still, spoils them, and starts again on the same user-data folder; the new process
 * needs a new Person for its page. Databases lie under config/vaults and the vaults' own folders
 * under vaults-data, so one can be spoilt while the other is kept. Some checks open the rebuilt
 * database directly.
 */
import { randomBytes } from "node:crypto";
import {
  cpSync,
  existsSync,
  globSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, it } from "vitest";
import { ProjectIpcChannel } from "../shared/channels/projects.ts";
import { VaultIpcChannel } from "../shared/channels/vault.ts";
import type { QueryConnection } from "../src/main/database/connection/query-connection.ts";
import { migrationBackupPath } from "../src/main/database/vault/migration-backup-files.ts";
import { earlyVault } from "../src/main/database/vault/migrations/testing/open-vault.ts";
import { addRow } from "../src/main/database/vault/testing/temp-vault.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import type { Application } from "./support/application.ts";
import { ask } from "./support/ask.ts";
import { beginChatGptImport } from "./support/begin-import.ts";
import { writeChatGptExport } from "./support/chatgpt-export.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { switchInboxOn } from "./support/switch-inbox-on.ts";
import { until } from "./support/until.ts";

it("A vault whose database is damaged is rebuilt from its folder", { timeout: 240_000 }, async () => {
  const folder = tempFolder();
  const exported = join(folder, "export");
  const dialogs = join(folder, "dialogs.json");
  // The export holds seven conversations besides the number asked for: 1000 makes the 1,007 read
  // below, and 3 makes the 10 in the next test.
  writeChatGptExport(exported, 1000);
  writeFileSync(dialogs, JSON.stringify({ "Select Folder": [exported], "Vault Database Missing": "OK" }));
  const environment = { KESTRUNE_E2E_DIALOGS: dialogs };
  const first = startApplication({ environment });
  let ada = new Person(await first.mainPage());
  await settleIn(ada);
  await beginChatGptImport(ada);
  await ada.click("button", "Choose folder");
  await ada.fill("Name", "My chats");
  await ada.click("button", "Import");
  const isImported = () => document.body.textContent.includes("and 1 file");
  await ada.page.waitForFunction(isImported, { timeout: 60_000 });
  const [notes] = globSync(join(first.userDataFolder, "vaults-data/*/vault-sources.json"));
  // The database is about to be overwritten, and the kill leaves no time for saving, so the
  // source's name must be in the vault's folder by now.
  await expect.poll(() => readFileSync(notes!, "utf8")).toContain("My chats");

  await spoilDatabase(first, (file) => writeFileSync(file, "no database any more ".repeat(500)));
  const { userDataFolder } = first;
  const second = startApplication({ userDataFolder, environment });
  ada = new Person(await second.mainPage());
  await ada.read("This vault can’t be read");
  await ada.click("button", "Rebuild the vault");
  await ada.read("This does not come back");
  await ada.click("button", "Rebuild the vault");
  await ada.click("button", "Stop");
  await ada.click("button", "Rebuild the vault");
  await ada.click("button", "Go on in the background");
  await ada.click("button", /^Rebuilding |^Show$/);
  await ada.read("is back");
  await ada.click("button", "Done");
  await ada.read("1,007 conversations from 1 source");
  const [database] = globSync(join(userDataFolder, "config/vaults/*/vault-*.db"));
  const rebuilt = new Database(database!);
  const findGrade = () => rebuilt.prepare("SELECT overall_grade FROM import_quality").pluck().get();
  // The grade may come later than the message that the vault is back, hence the poll of up to 20
  // seconds.
  await expect.poll(findGrade, { timeout: 20_000 }).toBeTruthy();
  rebuilt.close();

  // Opens the question whether to delete the source but never confirms it, so the source is still
  // there for the second call and the next rebuild.
  const askToDelete = async () => {
    await ada.click("link", /^My chats/, "right");
    await ada.click("menuitem", "Delete");
    await ada.read("will leave this vault");
  };
  await askToDelete();
  await ada.read("An old database of this vault still holds it.");
  await ada.click("link", "Space on the disk");
  await ada.read("Old databases of this vault");
  await ada.click("button", "Delete them");
  await ada.click("button", /^Delete \d/);
  await ada.read("Freed");
  expect(globSync(`${database}.damaged-*`)).toEqual([]);
  await askToDelete();
  // askToDelete has already waited for the question to appear, so the link is absent because no
  // old database is left, not because the dialog is still on its way.
  expect(await ada.examine("link", "Space on the disk")).toBeUndefined();
  await ada.press("Escape");

  await spoilDatabase(second, (file) => rmSync(file, { force: true }));
  const [dataFolder] = globSync(join(userDataFolder, "vaults-data/vault-*"));
  // The copy gives the application a second vault folder with the same records and no database,
  // besides the one it knows.
  cpSync(dataFolder!, join(userDataFolder, "vaults-data/vault-f0"), { recursive: true });
  ada = new Person(await startApplication({ userDataFolder, environment }).mainPage());
  await ada.read("This vault has lost its database");
  await ada.click("link", "On this computer");
  await ada.read("1 source is missing");
  await ada.click("button", "Bring back");
  await ada.click("button", "Rebuild the vault");
  await ada.read("is back");
  await ada.click("button", "Done");
  await ada.read("1,007 entries from 1 source");
  expect(await ada.examine("button", "Bring back")).toBeUndefined();

  await ada.click("button", "Rebuild My Vault");
  await ada.click("button", "Rebuild the vault");
  await ada.click("button", "Open the vault");
  await ada.click("link", "Home");
  await ada.read("1,007 conversations from 1 source");
  await ada.read("My chats");
});

it("A vault whose folder was moved is rebuilt from there when its database is gone, too", {
  timeout: 120_000,
}, async () => {
  const folder = tempFolder();
  const dialogs = join(folder, "dialogs.json");
  // The same dialog is answered twice in this test, first with the export and then with the moved
  // vault, so the file is rewritten in between.
  const choose = (path: string) => writeFileSync(dialogs, JSON.stringify({ "Select Folder": [path] }));
  const environment = { KESTRUNE_E2E_DIALOGS: dialogs };
  const first = startApplication({ environment });
  let ada = new Person(await first.mainPage());
  await settleIn(ada);
  const exported = join(folder, "export");
  writeChatGptExport(exported, 3);
  choose(exported);
  await beginChatGptImport(ada);
  await ada.click("button", "Choose folder");
  await ada.click("button", "Import");
  await ada.read("and 1 file");
  await spoilDatabase(first, (file) => {
    // A -wal file may not exist, and statSync would throw. Zeros of the same length keep the
    // file's size while nothing of its content remains.
    if (existsSync(file)) writeFileSync(file, Buffer.alloc(statSync(file).size));
  });
  const moved = join(folder, "My records");
  renameSync(globSync(join(first.userDataFolder, "vaults-data/vault-*"))[0]!, moved);
  choose(moved);

  const { userDataFolder } = first;
  ada = new Person(await startApplication({ userDataFolder, environment }).mainPage());
  await ada.read("If you have moved it, say where it is now.");
  await ada.click("button", "Close");
  await ada.click("button", "Find its folder");
  await ada.click("button", "Choose folder");
  await ada.click("button", "Use this folder");
  await ada.click("button", "Rebuild the vault");
  await ada.read("This does not come back");
  await ada.click("button", "Rebuild the vault");
  await ada.read("is back");
  await ada.click("button", "Done");
  await ada.read("10 conversations from 1 source");
});

it("What was written in a vault outlives its database, which was too damaged to be upgraded", {
  timeout: 120_000,
}, async () => {
  const first = startApplication();
  let ada = new Person(await first.mainPage());
  await settleIn(ada);
  await switchInboxOn(ada);
  const inbox = await until(() => globSync(join(first.userDataFolder, "vaults-data/*/Inbox"))[0]);
  writeFileSync(join(inbox!, "Coffee.md"), `# Coffee\n\n${"With milk? ".repeat(900)}`);
  await ada.find("button", "Open “Coffee”");
  const { data } = (await ask(ada.page, VaultIpcChannel.GET_ACTIVE_VAULT)) as {
    data: { vault: { id: string } };
  };
  await ask(ada.page, ProjectIpcChannel.CREATE, { vaultId: data.vault.id, name: "Moving" });
  await ada.click("link", "Moving");
  await ada.click("textbox", "Document");
  await ada.type("Call the movers");
  const [file] = globSync(join(first.userDataFolder, "config/vaults/*/vault-*.db"));
  const saved = new Database(file!);
  const findText = () => saved.prepare("SELECT 1 FROM block WHERE content = 'Call the movers'").get();
  // Typed text may be saved some time after the last key, so the test waits until a second
  // connection can see it.
  await expect.poll(findText).toBeTruthy();
  saved.close();
  first.process.kill("SIGTERM");
  await first.ended;

  // The added rows are things that the inbox folder can't give back: a collection with the note in
  // it, a derived text, and a mark that something was ignored.
  turnIntoVersion(38, file!, (old) => {
    const collection = addRow(old, "vault_collection", { name: "Drinks" });
    addRow(old, "vault_collection_item", { collection_id: collection, block_source_uid: "Coffee.md" });
    const datasource = addRow(old, "datasource", { name: "Kestrune" });
    const datastore = addRow(old, "datastore", { datasource, name: "Derived texts", status: "active" });
    addRow(old, "block", { datastore, content: "Coffee, in short", is_boundary: 1, is_entry: 1 });
    addRow(old, "discovery_provenance", { source_path: "/old/export.zip", ignored_at_ms: 1 });
  });
  const bytes = readFileSync(file!);
  // The bitwise "and" with -4096 clears the lowest twelve bits and so rounds down to the start of
  // a page of 4096 bytes: 50,000 becomes 49,152. The 99 repetitions make 1,089 bytes, so a short
  // excerpt elsewhere in the file doesn't match. One page is overwritten and the rest stays as it
  // was, unlike in the tests above.
  const page = bytes.indexOf("With milk? ".repeat(99)) & -4096;
  writeFileSync(file!, bytes.fill(7, page, page + 4096));

  const second = startApplication({ userDataFolder: first.userDataFolder });
  ada = new Person(await second.mainPage());
  await ada.click("button", "Rebuild the vault");
  await ada.read("1 project, with all that you wrote there");
  await ada.read("1 kept summary or translation");
  await ada.click("button", "Rebuild the vault");
  await ada.read("“My Vault” is back");
  await ada.click("button", "Done");
  await ada.click("link", "Moving");
  await ada.read("Call the movers");
  writeFileSync(join(inbox!, "Tea.md"), "# Tea");
  await ada.click("link", "Imports");
  await ada.find("button", "Open “Tea”");
  const rebuilt = new Database(file!);
  const list = (sql: string) => rebuilt.prepare(sql).pluck().all();
  // Coffee must be there once, though both the old database and the inbox held it. Tea shows that
  // the inbox is still watched after the rebuild.
  expect(list("SELECT name FROM datastore WHERE source_domain = 'markdown'")).toEqual(["Coffee", "Tea"]);
  expect(list("SELECT name FROM vault_collection")).toEqual(["Drinks"]);
  expect(list("SELECT ignored_at_ms FROM discovery_provenance")).toContain(1);
  rebuilt.close();
});

it("A rebuilt vault has the tags of the copy from before its upgrade, and keeps that copy", {
  timeout: 120_000,
}, async () => {
  const first = startApplication();
  await settleIn(new Person(await first.mainPage()));
  await kill(first);
  const { userDataFolder } = first;
  const [file] = globSync(join(userDataFolder, "config/vaults/*/vault-*.db"));
  turnIntoVersion(38, file!, (old) => addRow(old, "tag", { name: "Japan" }));
  // The old file becomes the backup that an upgrade would have left, and random bytes take the
  // vault's place, so the tag can come from the copy alone.
  renameSync(file!, migrationBackupPath(file!));
  const copy = readFileSync(migrationBackupPath(file!));
  writeFileSync(file!, randomBytes(50_000));

  const second = startApplication({ userDataFolder });
  const ada = new Person(await second.mainPage());
  await ada.find("button", /^Put back the copy of /);
  await ada.click("button", "Rebuild the vault");
  await ada.read("1 tag");
  await ada.click("button", "Rebuild the vault");
  await ada.read("“My Vault” is back");
  await kill(second);

  // Two more starts follow, because the copy must outlast later starts as well, not just the
  // rebuild.
  for (const _start of ["third", "fourth"]) {
    const later = startApplication({ userDataFolder });
    await new Person(await later.mainPage()).read("Bring in your first records");
    await kill(later);
  }
  const rebuilt = new Database(file!);
  expect(rebuilt.prepare("SELECT name FROM tag").pluck().all()).toEqual(["Japan"]);
  rebuilt.close();
  const kept = globSync(`${file}.damaged-*`).map((path) => readFileSync(path));
  expect(kept.some((bytes) => bytes.equals(copy))).toBe(true);
});

/** Makes the vault's file what an earlier version of the application would have left. */
function turnIntoVersion(version: number, path: string, addMore: (old: QueryConnection) => void): void {
  // Builds a vault of the old version beside the file, copies over what both schemas share, lets
  // the caller add rows, and puts the result in the file's place. The application must have ended
  // before this is called.
  const oldPath = `${path}.old`;
  const old = earlyVault(version, oldPath);
  // The tables are filled in no particular order, so rows may for a while refer to others that
  // aren't there yet.
  old.raw.pragma("foreign_keys = OFF");
  old.run("ATTACH ? AS newer", path);
  // Lists, for the tables of the old schema, the columns that the newer one has too. With id, name
  // and colour in the old table and id, name and kind in the newer, columns is "id,name". A table
  // unknown to the newer file finds no match and keeps what earlyVault gave it.
  const tables = old.all<{ name: string; columns: string }>(`
    SELECT tables.name, group_concat(columns.name) AS columns FROM sqlite_master AS tables
    JOIN pragma_table_info(tables.name, 'main') AS columns
    JOIN pragma_table_info(tables.name, 'newer') AS known ON known.name = columns.name
    WHERE tables.type = 'table' AND tables.name NOT LIKE 'fts_block%' AND tables.name NOT LIKE 'sqlite_stat%'
    GROUP BY tables.name`);
  for (const { name, columns } of tables) {
    // Rows that earlyVault may have put there itself could clash with the copied ones.
    old.run(`DELETE FROM main.${name}`);
    old.run(`INSERT INTO main.${name} (${columns}) SELECT ${columns} FROM newer.${name}`);
  }
  addMore(old);
  old.raw.pragma(`user_version = ${version}`);
  // Closing lets SQLite finish with the file before it is renamed over the newer one.
  old.raw.close();
  renameSync(oldPath, path);
}

/** Ends the application, and spoils the files of its vault's database. */
async function spoilDatabase(application: Application, spoil: (file: string) => void): Promise<void> {
  await kill(application);
  const files = globSync(join(application.userDataFolder, "config/vaults/*/vault-*.db"));
  expect(files).toHaveLength(1);
  // After a kill, commits may still be in the -wal file alone, so it is spoilt as well. It need
  // not exist, so spoil has to cope with a path that has no file.
  for (const file of files) for (const ending of ["", "-wal"]) spoil(file + ending);
}

async function kill(application: Application): Promise<void> {
  // SIGKILL can't be caught, so nothing is tidied up, as in a crash. Once the end has been
  // awaited, the caller may change the files.
  application.process.kill("SIGKILL");
  await application.ended;
}
