/*
 * Brings about four kinds of trouble: a cancelled import, a file that breaks off, a setting that
 * the database refuses, and a page that crashes. The tests then look at what the person is told
 * and at the state that is left, which has to be the one from before or one from which the person
 * can go on.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect } from "vitest";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { beginChatGptImport } from "./support/begin-import.ts";
import { writeChatGptExport } from "./support/chatgpt-export.ts";
import { itForAda } from "./support/settled-in.ts";

itForAda("A cancelled import leaves nothing behind", async ({ ada }) => {
  const folder = tempFolder();
  // So many conversations that the import is still running when it gets cancelled.
  writeChatGptExport(folder, 2000);
  await beginChatGptImport(ada);
  await ada.fill("Export", folder);
  await ada.fill("Name", "Everything");
  // Watching begins before the click and is awaited after it, so the text can't come and go
  // unseen.
  const arrival = ada.watch("Import of “Everything”");
  await ada.click("button", "Import");
  await arrival;
  await ada.click("button", "Cancel the import of “Everything”");
  await ada.read("Cancelled. Nothing of it was kept.");
  // Home invites to a first import again, so no source is left.
  await ada.click("link", "Home");
  await ada.read("Bring in your first records");
});

itForAda("A damaged export is told with its reason, and a good one takes its place", async ({ ada }) => {
  const folder = tempFolder();
  const damaged = join(folder, "damaged");
  const good = join(folder, "good");
  writeChatGptExport(good);
  writeChatGptExport(damaged);
  const conversations = join(damaged, "conversations.json");
  // Keeps the first 5000 bytes, which end within the second conversation, as the message below
  // tells.
  writeFileSync(conversations, readFileSync(conversations).subarray(0, 5000));

  await beginChatGptImport(ada);
  await ada.fill("Export", damaged);
  await ada.fill("Name", "Old chats");
  await ada.fill("Description", "From before the move");
  await ada.click("button", "Import");
  await ada.read("Failed. The file breaks off in conversation 2.");

  // Name and description aren't filled in again, yet the source has both in the end: the form has
  // to keep them through the failure.
  await ada.click("button", "Choose another file");
  await ada.fill("Export", good);
  await ada.click("button", "Import");
  await ada.read("Added 7 conversations");
  await ada.click("link", /^Old chats/, "right");
  await ada.click("menuitem", "About");
  await ada.read("From before the move");

  // From here on, the name is taken.
  await beginChatGptImport(ada);
  await ada.fill("Export", damaged);
  await ada.click("radio", "Make a new source");
  // Differs from the taken name only in its capital, which must not make it a new one.
  await ada.fill("Name", "old chats");
  await ada.read("Another source has this name.");
  expect(await ada.examine("button", "Import")).toMatchObject({ disabled: true });
});

itForAda("A setting that can't be saved goes back to what it was", async ({ application, ada }) => {
  const database = new Database(join(application.userDataFolder, "config/database/settings.db"));
  // SQLite runs this before each insert into the table and aborts it with the given message, while
  // reading goes on as usual.
  const refusal = "BEGIN SELECT RAISE(ABORT, 'The disk failed'); END";
  database.exec(`CREATE TRIGGER refusal BEFORE INSERT ON global_settings ${refusal}`);
  database.close();
  await ada.press("Control+,");
  await ada.click("link", "Reading");
  const setting = ["switch", "Make web addresses in the text clickable"] as const;
  await ada.click(...setting);
  await ada.read("The setting could not be saved.");
  // The setting was on before, so the click tried to turn it off.
  expect(await ada.examine(...setting)).toMatchObject({ checked: true });
});

itForAda(
  "A window whose page crashes opens again where it was, and at home when that crashes too",
  async ({ ada }) => {
    const browser = await ada.page.createCDPSession();
    // The page that would answer this command is the one that goes down, so a rejection is
    // ignored.
    const crash = () => browser.send("Page.crash").catch(() => {});
    await ada.press("Control+,");
    await ada.find("heading", "Profile");
    await crash();
    // The page has to be back before the second crash, or there would be nothing to crash.
    await ada.find("heading", "Profile");
    await crash();
    await ada.read("This window stopped working twice in a row.");
    await ada.find("heading", "My Vault");
  },
);
