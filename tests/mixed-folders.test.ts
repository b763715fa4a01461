/*
 * Drops folders and archives that hold several kinds of files, and checks that each finds its
 * import and that the rest is named. The tests build their input from tiny files, mostly with a
 * word of their own for each, so that a word on the page tells which file came in. Where a button
 * or a text gives a number, it follows from the files written just before.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect } from "vitest";
import { pack } from "../src/main/features/import-v2/archives/testing/pack.ts";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { paragraph, writeDocx } from "../src/main/features/import-v2/plugins/word/testing/write-docx.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { itForAda } from "./support/settled-in.ts";

/**
 * In an mbox, the line that begins with "From" and a space separates the mails; the one with the
 * colon is a header. The word "boat" is replaced in a later test to tell the two uses apart.
 */
const MAIL = `From ann@example.org Mon Jan  1 10:00:00 2024
From: Ann <ann@example.org>
Subject: Regatta
Date: Mon, 1 Jan 2024 10:00:00 +0000

Bring the boat.
`;

itForAda("All files of a folder find their place after one click", async ({ ada }) => {
  // The name of the dropped folder becomes the name of the source, so it can't be the random one
  // of the temporary folder.
  const folder = join(tempFolder(), "Club");
  mkdirSync(folder);
  // Calendar files want CRLF between their lines; the empty entry at the end of the list below
  // adds the last one.
  const event = ["BEGIN:VEVENT", "UID:1", "SUMMARY:Regatta", "DTSTART:20240501T100000Z", "END:VEVENT"];
  const files = {
    "Old.mbox": MAIL,
    "invite.ics": ["BEGIN:VCALENDAR", "VERSION:2.0", ...event, "END:VCALENDAR", ""].join("\r\n"),
    "Members.md": "Ann rows, Bob steers",
    "Plan.svg": "<svg/>",
  };
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content);

  await ada.drop(folder);
  await ada.read("These files aren’t copied");
  // As soon as there is a button at all.
  await ada.click("button", /^Import( all \d)?$/);
  await ada.read("Added 1 message");
  await ada.read("Added 1 event");
  await ada.read("These files aren’t copied");
  await ada.click("link", /^Club/);
  await ada.read("Members.md");
  await ada.read("Plan.svg");
  // The mail and the event came in through imports of their own, so the folder must not list their
  // files a second time.
  expect(await ada.examine("link", /Old\.mbox|invite\.ics/)).toBeUndefined();
});

itForAda("Whatever lies in an old backup comes in after one click, also what is packed", async ({ ada }) => {
  const folder = join(tempFolder(), "Backup");
  const time = { created_at: "2024-05-01T10:00:00Z", updated_at: "2024-05-01T10:00:00Z" };
  // The smallest chat that can be read: `mapping` holds the messages by id, and `current_node`
  // names the one where the conversation ends. The text also serves as id and title, so two chats
  // with different words stay apart.
  const chatWith = (text: string) => {
    const message = { id: "m", author: { role: "user" }, content: { content_type: "text", parts: [text] } };
    const mapping = { m: { id: "m", message, parent: null, children: [] } };
    return JSON.stringify([
      { id: text, title: text, create_time: 1_700_000_000, mapping, current_node: "m" },
    ]);
  };
  const claude = [
    {
      uuid: "c",
      name: "Rye",
      ...time,
      chat_messages: [{ uuid: "m", sender: "human", text: "Barley", ...time }],
    },
  ];
  const bookmark = {
    type: "url",
    name: "Spelt",
    url: "https://spelt.example/",
    date_added: "13300000000000000",
  };
  const event = ["BEGIN:VEVENT", "UID:1", "SUMMARY:Millet", "DTSTART:20240501T100000Z", "END:VEVENT"];
  // Seven imports come of this: the bookmarks, the calendar, two ChatGPT exports, the Claude
  // export and the mails from `more.zip`, and the letter added below. `Preferences` and the
  // encrypted archive add none. `INBOX` has no ending, so its name alone doesn't tell that it
  // holds mails.
  writeFiles(folder, {
    Bookmarks: JSON.stringify({ version: 1, roots: { bookmark_bar: { children: [bookmark] } } }),
    Preferences: "{}",
    "Club.ics": ["BEGIN:VCALENDAR", "VERSION:2.0", ...event, "END:VCALENDAR", ""].join("\r\n"),
    "chats/conversations.json": chatWith("Quinoa"),
    "chats/file-a.zip": pack({ name: "secret.txt", isEncrypted: true }),
    "chats/old/2023/conversations.json": chatWith("Buckwheat"),
    "more.zip": pack(
      { name: "claude/conversations.json", content: JSON.stringify(claude) },
      { name: "INBOX", content: MAIL.replace("boat", "amaranth") },
    ),
  });
  // Comes after `writeFiles`, which has made the folder by then.
  await writeDocx(join(folder, "Letter.docx"), paragraph("Sorghum"));
  await ada.drop(folder);
  await ada.click("button", "Import all 7");
  await ada.read("Added 1 message");
  await ada.press("Control+Shift+F");
  await ada.find("combobox", "Search everything");
  for (const word of ["Spelt", "Millet", "Quinoa", "Buckwheat", "Barley", "amaranth", "Sorghum"]) {
    // Selects the word before, so that typing replaces it instead of adding to it.
    await ada.press("Control+A");
    await ada.type(word);
    await ada.find("option", new RegExp(word));
  }
});

itForAda("What none of the imports takes of an archive is told before and after them", async ({ ada }) => {
  const archive = join(tempFolder(), "Regatta.zip");
  const card = ["BEGIN:VCARD", "VERSION:3.0", "FN:Ann", "END:VCARD", ""].join("\r\n");
  const files = { "Ann.vcf": card, "Rules.md": "Row", "Plan.svg": "<svg/>" };
  // The card and the note make the two imports. The drawing is the one file left out, since this
  // kind is read only from a folder on disk.
  writeFileSync(archive, pack(...Object.entries(files).map(([name, content]) => ({ name, content }))));
  await ada.drop(archive);
  await ada.read("1 file comes in only from a folder (.svg). Unpack “Regatta.zip”, and drop the folder.");
  await ada.click("button", "Import all 2");
  await ada.read("Added 1 note");
  await ada.read("Left out: 1 file");
});

itForAda("Another kind tells what it leaves out, before and after the import", async ({ ada }) => {
  const folder = join(tempFolder(), "Plans");
  mkdirSync(folder);
  // Each file holds just its own name, as only the endings matter here. Markdown takes one of the
  // three, so two stay out, before the import as well as after it.
  for (const name of ["Boats.md", "Harbour.svg", "Sails.svg"]) writeFileSync(join(folder, name), name);
  await ada.drop(folder);
  await ada.click("button", "Another kind");
  await ada.click("link", /^Markdown \(2 files stay out\)/);
  await ada.read("“Harbour.svg” and “Sails.svg” stay out.");
  await ada.click("button", "Import");
  await ada.read("Left out: 2 files");
});

itForAda("What Claude hands out in parts is one source", async ({ ada }) => {
  const folder = tempFolder();
  const time = { created_at: "2024-05-01T10:00:00Z", updated_at: "2024-05-01T10:00:00Z" };
  const message = { uuid: "m", sender: "human", text: "Green or black?", ...time };
  // The outer keys name the archives, the inner ones the paths within them.
  const parts = {
    "conversations-000": {
      "conversations.json": [{ uuid: "c", name: "Tea", ...time, chat_messages: [message] }],
    },
    "projects-000": { "projects/p.json": { uuid: "p", name: "Tea house", ...time, docs: [] } },
  };
  // Writes each part as an archive and gives its path: `projects-000` becomes `projects-000.zip`
  // with `projects/p.json` in it.
  const paths = Object.entries(parts).map(([part, files]) => {
    const entries = Object.entries(files).map(([name, content]) => ({
      name,
      content: JSON.stringify(content),
    }));
    writeFileSync(join(folder, `${part}.zip`), pack(...entries));
    return join(folder, `${part}.zip`);
  });
  // Both parts are dropped at once, and the button offers a single import instead of two.
  await ada.drop(...paths);
  await ada.click("button", "Import");
  await ada.click("link", /^Claude/);
  // This project is in the second archive and the chat in the first, yet one source leads to it.
  await ada.read("Tea house");
});
