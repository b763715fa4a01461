/*
 * Plays one long session against the real application, with a model service whose replies the test
 * sets. A folder is imported, one of its notes is translated, and the source is then updated,
 * closed to the assistant and deleted, with a check on the translation at each stage. The note's
 * own file leaves the disk early, so the later steps show that the derived text depends on the
 * source and not on that file.
 */
import { existsSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { SettingsLegacyIpcChannel } from "../shared/channels/settings-legacy.ts";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { ask } from "./support/ask.ts";
import { beginImport } from "./support/begin-import.ts";
import { openSecureStorage } from "./support/open-secure-storage.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

const NOTE = "Der Wärter zählt Schiffe";
const TRANSLATION = "The keeper counts ships";

/**
 * Compares raw bytes, so a sentence is also found inside a database or a log, provided it is
 * stored as plain UTF-8. The application may be running and drop a file after the listing, hence
 * the second look with `existsSync`.
 */
function findFilesWith(folder: string, sentence: string): string[] {
  return readdirSync(folder, { withFileTypes: true, recursive: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter((path) => existsSync(path) && readFileSync(path).includes(sentence));
}

it("A translation follows its source: it is closed to assistants with it, and deleted with it", {
  timeout: 120_000,
}, async () => {
  const services = await ModelServices.start(() => ({ text: `${TRANSLATION}.` }));
  onTestFinished(() => services.close());
  const application = startApplication({ environment: services.environment });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  const folder = join(tempFolder(), "Harbour");
  writeFiles(folder, { "keeper.md": `${NOTE}.`, "lamp.md": "Die Lampe dreht sich." });
  await beginImport(ada, "filesystem");
  await ada.find("heading", /^Import from/);
  await ada.drop(folder);
  await ada.click("button", "Import");
  await ada.read("Added");
  await openSecureStorage(ada.page);
  const token = { userInitiated: true, service: "openai", token: "sk-of-ada" };
  await ask(ada.page, SettingsLegacyIpcChannel.SET_TOKEN, token);
  await ada.click("link", "Browse");
  await ada.click("treeitem", /^keeper/, "right");
  await ada.click("menuitem", "Sum up or translate");
  await ada.click("radio", "Translation into English");
  await ada.click("combobox", "Written by");
  await ada.click("option", /GPT-5\.4 Mini/i);
  await ada.click("button", "Translate");
  await ada.read(TRANSLATION);
  await ada.click("button", "Close");

  rmSync(join(folder, "keeper.md"));
  await ada.click("link", /^Harbour/, "right");
  await ada.click("menuitem", "Update now");
  await ada.click("button", "Update");
  await ada.read("Removed 1 file");
  await ada.click("link", /^Harbour/, "right");
  await ada.click("menuitem", "Keep from the assistant");
  await ada.click("link", /^Harbour/, "right");
  // The opposite entry in the menu shows that the ban is in force before the question is asked.
  await ada.find("menuitem", "Let the assistant read this");
  await ada.press("Escape");
  // The first request gets a tool call and the second gets a text. Further requests get “Hello.”,
  // so an extra one can't shift this order.
  const replies = [
    { calls: [{ name: "vault_search_lexical", input: { query: "ships" } }] },
    { text: "I found nothing about them." },
  ];
  services.reply = () => replies.shift() ?? { text: "Hello." };
  await ada.click("link", "Ask");
  await ada.click("textbox", "Message");
  await ada.type("Who counts them?");
  await ada.press("Enter");
  await ada.read("I found nothing about them.");
  // Picks the request that carries the result of the search back to the model. Only the
  // translation holds “ships”, as the note says “Schiffe”.
  const found = services.requests.findLast(({ sent }) => sent.includes("function_call_output"));
  expect(found?.sent).not.toContain(TRANSLATION);

  const findFiles = () =>
    [NOTE, TRANSLATION].flatMap((sentence) => findFilesWith(application.userDataFolder, sentence));
  // Without this, the empty list at the end could just mean that the sentences were never stored
  // in a readable form.
  expect(findFiles()).not.toEqual([]);
  await ada.click("link", /^Harbour/, "right");
  await ada.click("menuitem", "Delete");
  await ada.read("the copies of imported files and 1 text derived from it.");
  await ada.click("button", "Delete source");
  await ada.read("Deleted “Harbour”");
  await ada.page.close({ runBeforeUnload: true });
  // The files are searched again only once the process has ended and writes no more.
  await application.ended;
  expect(findFiles()).toEqual([]);
});
