/*
 * Puts files into the inbox folder and expects them to be imported without further clicks. The
 * tests cover files that arrive while the app is closed, deleted sources whose files still lie in
 * the inbox, exports of one account that belong together, and the assistant's access to what comes
 * in. Where folders are chosen, a JSON file named in the environment answers the dialogs. Tests
 * that restart the app pass on the user data folder, which carries the state from one run to the
 * next.
 */
import { globSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import Database from "better-sqlite3";
import { expect, it } from "vitest";
import { pack } from "../src/main/features/import-v2/archives/testing/pack.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { writeChatGptExport } from "./support/chatgpt-export.ts";
import { Person } from "./support/person.ts";
import { itForAda, settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { switchInboxOn } from "./support/switch-inbox-on.ts";
import { until } from "./support/until.ts";

it("What is put into the inbox is imported by itself, also what comes while Kestrune is closed", {
  timeout: 120_000,
}, async () => {
  const folder = tempFolder();
  const downloads = join(folder, "Downloads");
  mkdirSync(downloads);
  const dialogs = join(folder, "dialogs.json");
  // Maps the title of a dialog to the paths it answers with, as the test can't operate the
  // system's own dialogs.
  writeFileSync(dialogs, JSON.stringify({ "Select Folder": [downloads] }));
  writeChatGptExport(join(folder, "export"));
  const conversations = await readFile(join(folder, "export/conversations.json"));
  // Lies in the folder before it becomes the inbox. It is listed with advice but not imported, so
  // the count stays at nothing.
  writeFileSync(join(downloads, "Song.mp3"), "la");

  const first = startApplication({ environment: { KESTRUNE_E2E_DIALOGS: dialogs } });
  const ada = new Person(await first.mainPage());
  await settleIn(ada);
  await switchInboxOn(ada);
  await ada.click("button", "Choose another folder");
  await ada.read("This comes in only with its folder. Drop the folder.");
  await ada.read("Nothing was imported so far.");
  await ada.click("button", "Take “Song.mp3” off the list");
  writeFileSync(join(downloads, "Chats.zip"), pack({ name: "conversations.json", content: conversations }));
  await ada.click("button", "Open “Chats”");
  await ada.read("Bread that collapses");
  first.process.kill("SIGTERM");
  // The changes below have to happen after the end, or the running app would notice them itself.
  await first.ended;

  // The archive was imported under its former name and now has another, while Tea.md is new. Both
  // wait for the next start.
  renameSync(join(downloads, "Chats.zip"), join(downloads, "Old chats.zip"));
  writeFileSync(join(downloads, "Tea.md"), "# Tea\n\nGreen or black?");
  const second = startApplication({ userDataFolder: first.userDataFolder });
  const again = new Person(await second.mainPage());
  await again.click("link", "Imports");
  await again.find("button", "Open “Tea”");
  await again.click("button", "Use the vault’s own folder");
  // The vault's folder has a name the test doesn't know, hence the pattern. `until` repeats the
  // search until the folder has been created.
  const ownFolder = join(first.userDataFolder, "vaults-data/*/Inbox");
  const inbox = await until(() => globSync(ownFolder)[0]);
  writeFileSync(join(inbox!, "Coffee.md"), "# Coffee\n\nWith milk?");
  await again.find("button", "Open “Coffee”");
  // Its name says nothing, but whoever is asked what it is sees it known by its content.
  writeFileSync(join(inbox!, "conversations.json"), conversations);
  // The other files came in by themselves; this one waits for a click and then opens the page for
  // ChatGPT.
  await again.click("button", "Import “conversations.json”");
  await again.find("heading", "Import from ChatGPT");
  await again.click("link", "Activity");
  await again.click("radio", "Tasks");
  await again.read("Tea.md");
});

it("What was deleted doesn’t come back out of the inbox, also once the vault has moved", {
  timeout: 120_000,
}, async () => {
  const folder = tempFolder();
  const dialogs = join(folder, "dialogs.json");
  // Doesn't exist yet: the vault's folder is renamed to this path later, which brings it into
  // being.
  const place = join(folder, "Drive");
  writeFileSync(dialogs, JSON.stringify({ "Select Folder": [place] }));
  writeChatGptExport(join(folder, "export"));
  const content = await readFile(join(folder, "export/conversations.json"));
  const first = startApplication({ environment: { KESTRUNE_E2E_DIALOGS: dialogs } });
  const { userDataFolder } = first;
  const ada = new Person(await first.mainPage());
  await settleIn(ada);
  await switchInboxOn(ada);
  const inbox = await until(() => globSync(join(userDataFolder, "vaults-data/*/Inbox"))[0]);
  // Two names for the same conversations, as a browser gives them to repeated downloads. Both
  // files stay in the inbox when their source is deleted, so either could bring it back.
  for (const name of ["Chats.zip", "Chats (1).zip"]) {
    writeFileSync(join(inbox!, name), pack({ name: "conversations.json", content }));
  }
  await ada.read("2 files imported so far.");
  await ada.click("link", /^Chats/, "right");
  await ada.click("menuitem", "Delete");
  await ada.click("button", "Delete source");
  await ada.read("Deleted “Chats");

  await ada.page.evaluate(() => {
    window.location.hash = "#/vaults";
  });
  await ada.click("button", "More about My Vault");
  await ada.click("menuitem", "Move folder");
  // Moves the vault's whole folder, with the inbox and both archives in it. That has to be done
  // before “Choose folder”, which answers with the new path.
  renameSync(dirname(inbox!), place);
  await ada.click("button", "Choose folder");
  await ada.click("button", "Use this folder");
  await ada.read("now uses its new folder");
  first.process.kill("SIGTERM");
  await first.ended;

  // Reads the names straight from the vault's database, in the order the sources were made. It is
  // called only after the app has ended, and opens the file read-only.
  const listSources = () => {
    const [path] = globSync(join(userDataFolder, "config/vaults/*/vault-*[0-9a-f].db"));
    const vault = new Database(path!, { readonly: true });
    const names = vault.prepare("SELECT name FROM datastore ORDER BY _id").pluck().all();
    vault.close();
    return names;
  };
  // Each round adds one file, the last of its names, and starts the app anew. An archive imported
  // again would show up as a further name in the list: after round one it must be Tea alone, after
  // round two Tea and Coffee.
  for (const names of [["Tea"], ["Tea", "Coffee"]]) {
    // With the same words, the second would be a copy of the first.
    writeFileSync(join(place, "Inbox", `${names.at(-1)}.md`), `${names.at(-1)} comes after it.`);
    const next = startApplication({ userDataFolder });
    const again = new Person(await next.mainPage());
    // The new source is the sign that this start has looked through the inbox; ending earlier
    // would prove nothing about the archives.
    await again.find("link", new RegExp(`^${names.at(-1)}`));
    next.process.kill("SIGTERM");
    await next.ended;
    expect(listSources()).toEqual(names);
  }
});

itForAda(
  "Exports of one account that are put into the inbox fill one source, which keeps what an older one lacks",
  async ({ ada, application }) => {
    const folder = tempFolder();
    await switchInboxOn(ada);
    const pattern = join(application.userDataFolder, "vaults-data/*/Inbox");
    const inbox = await until(() => globSync(pattern)[0]);
    // Writes an export with the given number of further conversations and packs it together with a
    // user file. The same user id in each archive marks them as exports of one account. `ownChat`
    // adds a conversation that the other exports lack.
    const put = (name: string, furtherCount: number, ownChat?: string) => {
      writeChatGptExport(folder, furtherCount);
      const conversations = JSON.parse(readFileSync(join(folder, "conversations.json"), "utf8"));
      if (ownChat) conversations.push({ id: ownChat, title: ownChat, create_time: 1, mapping: {} });
      const content = JSON.stringify(conversations);
      const user = { name: "user.json", content: JSON.stringify({ id: "ann" }) };
      writeFileSync(join(inbox!, name), pack({ name: "conversations.json", content }, user));
    };
    // One further conversation gives 8, so the export has 7 of its own; three further ones give
    // 10.
    put("May.zip", 1);
    await ada.read("8 conversations");
    put("June.zip", 3);
    await ada.read("10 conversations");
    // An older export, with the 7 shared conversations and one that is missing from the others.
    // The source keeps its 10 and gains this one: 11.
    put("April.zip", 0, "Deleted in May");
    await ada.read("3 files imported so far.");
    await ada.read("11 conversations");
    await ada.click("link", /^May/, "right");
    // Repairing goes through the source once more and must not drop what only one of the three
    // archives holds.
    await ada.click("menuitem", "Repair");
    await ada.click("button", "Repair");
    await ada.read("Nothing had changed");
    await ada.read("11 conversations");
    // The later archives went into the source named after the first, so they have no entries of
    // their own.
    expect(await ada.examine("link", /^(June|April)/)).toBeUndefined();
  },
);

itForAda(
  "What comes in by itself begins closed to the assistant while another source of its kind is closed",
  async ({ ada, application }) => {
    await switchInboxOn(ada);
    const inbox = await until(() => globSync(join(application.userDataFolder, "vaults-data/*/Inbox"))[0]);
    // The first line, beginning with “From ” and without a colon, is what marks the start of a
    // message in an mbox file.
    const put = (name: string, subject: string) =>
      writeFileSync(
        join(inbox!, name),
        `From ann@example.org Mon Jan  1 00:00:00 2024\nSubject: ${subject}\nFrom: ann@example.org\n\n${subject}.\n`,
      );
    const closed = "The assistant can’t read it until you allow it.";
    put("clinic.mbox", "Results");
    await ada.find("button", "Open “clinic”");
    await ada.click("link", /^clinic/, "right");
    await ada.click("menuitem", "Keep from the assistant");
    await ada.read(closed);
    // A second mailbox, arriving while the first is closed to the assistant.
    put("post.mbox", "Holiday");
    await ada.find("button", "Open “post”");
    await ada.click("link", /^post/, "right");
    // This item is offered only for a closed source, so finding it shows that the new mailbox
    // began closed.
    await ada.click("menuitem", "Let the assistant read this");
    await ada.click("link", /^clinic/, "right");
    // Now “post” is open and “clinic” is the last closed mailbox. With it gone, nothing would keep
    // a new import of it closed, and the question says so.
    await ada.click("menuitem", "Delete");
    await ada.read("If you import it again, the assistant can read it until you close it.");
  },
);
