/*
 * Follows the ways that the window offers when dropped files cannot simply come in as they are:
 * taking their folder, reading what would help, going to the browser's bookmarks or updating a
 * source that exists. Where files are needed, small ones are written to a temporary folder or the
 * inbox. From there the person goes on by the buttons and texts on the page.
 */
import { globSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pack } from "../src/main/features/import-v2/archives/testing/pack.ts";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { itForAda } from "./support/settled-in.ts";
import { switchInboxOn } from "./support/switch-inbox-on.ts";
import { until } from "./support/until.ts";

const chat = (id: number, name: string) => {
  const message = { id: 1, type: "message", date: "2024-05-01T10:00:00", from: "Ann", from_id: "user1" };
  return { id, name, type: "personal_chat", messages: [{ ...message, text: `About ${name}` }] };
};
/**
 * Writes the form of an export with several chats, in which the chat lies within a list. Callers
 * give different ids and names.
 */
const writeTelegram = (folder: string, id: number, name: string) =>
  writeFiles(folder, { "result.json": JSON.stringify({ chats: { list: [chat(id, name)] } }) });

itForAda("A file that needs its folder is imported with it after two clicks", async ({ ada }) => {
  // The button will name the folder, so the chat lies in a subfolder with a known name and not
  // directly in the temporary one.
  const folder = join(tempFolder(), "ChatExport");
  writeTelegram(folder, 1, "Regatta");
  await ada.drop(join(folder, "result.json"));
  await ada.click("button", "Take the folder “ChatExport”");
  await ada.click("button", "Import");
  await ada.read("Added 1 chat");
});

itForAda("So are those among other files, and the rest tells what would help", async ({ ada }) => {
  const folder = tempFolder();
  // Each name is also the content of its file, so these are recognised without holding a real
  // mail, picture or list of bookmarks.
  const names = ["Tea.md", "Tea.eml", "Plan.svg", "bookmarks.html"];
  writeFiles(folder, Object.fromEntries(names.map((name) => [name, name])));
  writeTelegram(join(folder, "Chats"), 2, "Harbour");
  await ada.drop(...[...names, "Chats/result.json"].map((name) => join(folder, name)));
  await ada.read("Export the whole mailbox as mbox.");
  await ada.read("Plan.svg: This comes in only with its folder. Drop the folder.");
  await ada.click("button", "Take the folder “Chats”");
  // Two of the five dropped files can come in: the note Tea.md, and the chat now that its folder
  // is taken.
  await ada.click("button", "Import all 2");
  await ada.read("Added 1 note");
});

itForAda("Exported bookmarks lead to those of the browser", async ({ ada }) => {
  const folder = tempFolder();
  // The first line of such an export is enough here; no bookmark has to be in it.
  writeFiles(folder, { "bookmarks.html": "<!DOCTYPE NETSCAPE-Bookmark-file-1>" });
  await ada.drop(join(folder, "bookmarks.html"));
  await ada.click("button", "Browser bookmarks");
  await ada.find("heading", "Import from Browser bookmarks");
});

itForAda("The search of the kinds knows where records come from", async ({ ada }) => {
  await ada.page.evaluate(() => {
    window.location.hash = "#/imports/new";
  });
  await ada.click("searchbox", "Search the kinds");
  await ada.type("google takeout");
  await ada.find("link", /^Mail archive/);
  // Typing adds to what is there, so the search is now for “google takeout betamax”, and the match
  // found before must go.
  await ada.type(" betamax");
  await ada.read("No kind has this name. Drop the file or folder here");
});

itForAda(
  "What lies in a folder that is followed already leads to the update of its source",
  async ({ ada }) => {
    const folder = join(tempFolder(), "Photos");
    writeFiles(folder, { "a.jpg": "-", "Rome/b.jpg": "-" });
    await ada.drop(folder);
    await ada.click("button", "Import");
    // The source has to exist before a part of its folder is dropped, or there would be nothing to
    // update.
    await ada.find("link", /^Photos/);
    await ada.read("Added 2 files");
    // Only the subfolder is dropped, yet the button offers Photos, the folder above it that is
    // followed. As no file has changed, the update then adds nothing.
    await ada.drop(join(folder, "Rome"));
    await ada.click("button", "Take the folder “Photos”");
    await ada.click("button", "Update");
    await ada.read("Nothing had changed");
  },
);

itForAda(
  "A file of the inbox that a person has imported asks for nothing more",
  async ({ ada, application }) => {
    await switchInboxOn(ada);
    // The star covers the folder of the vault, whose name is not known here.
    const pattern = join(application.userDataFolder, "vaults-data/*/Inbox");
    // Until the inbox exists the search gives an empty list, whose first entry is undefined, so it
    // is repeated.
    const inbox = await until(() => globSync(pattern)[0]);
    writeTelegram(inbox!, 3, "Pier");
    await ada.click("button", "Import “result.json”");
    await ada.click("button", "Take the folder “Inbox”");
    await ada.click("button", "Import");
    await ada.find("heading", "Inbox");
    // The heading may be back before the list has caught up, so the button is looked for until it
    // is gone.
    await until(async () => !(await ada.examine("button", "Import “result.json”")));

    const calendar =
      "BEGIN:VCALENDAR\nBEGIN:VEVENT\nSUMMARY:Tea\nDTSTART:20240101T090000Z\nEND:VEVENT\nEND:VCALENDAR";
    const card = { name: "Ann.vcf", content: "BEGIN:VCARD\nVERSION:3.0\nFN:Ann\nEND:VCARD\n" };
    // One archive holds two kinds of records, a calendar and a contact. That makes two imports out
    // of a single file of the inbox, and both must settle it.
    writeFileSync(join(inbox!, "Club.zip"), pack({ name: "Club.ics", content: calendar }, card));
    await ada.click("button", "Import “Club.zip”");
    await ada.click("button", "Import all 2");
    await ada.find("heading", "Inbox");
    await until(async () => !(await ada.examine("button", "Import “Club.zip”")));
  },
);
