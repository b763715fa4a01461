import { cpSync, globSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import type { Application } from "./support/application.ts";
import { beginChatGptImport } from "./support/begin-import.ts";
import { writeChatGptExport } from "./support/chatgpt-export.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

it("A vault whose database is damaged is rebuilt from its folder", { timeout: 120_000 }, async () => {
  const folder = tempFolder();
  const exported = join(folder, "export");
  const dialogs = join(folder, "dialogs.json");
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
  await ada.read("and 1 file");
  const [notes] = globSync(join(first.userDataFolder, "vaults-data/*/vault-sources.json"));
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

  await spoilDatabase(second, (file) => rmSync(file, { force: true }));
  const [dataFolder] = globSync(join(userDataFolder, "vaults-data/vault-*"));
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

/** Ends the application, and spoils the files of its vault's database. */
async function spoilDatabase(application: Application, spoil: (file: string) => void): Promise<void> {
  application.process.kill("SIGKILL");
  await application.ended;
  const files = globSync(join(application.userDataFolder, "config/vaults/*/vault-*.db"));
  expect(files).toHaveLength(1);
  for (const file of files) for (const ending of ["", "-wal"]) spoil(file + ending);
}
