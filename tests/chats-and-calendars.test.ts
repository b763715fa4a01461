/*
 * Imports a chat export and a calendar file, and checks what a reader sees of them in the window.
 * Each test writes its source into the user data folder of the application it was given, imports
 * it, and opens it in the tree. The calendar test then changes the address of the window to ask
 * for periods, first within the calendar and then among all entries.
 */
import { join } from "node:path";
import { expect } from "vitest";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { PIXEL } from "../src/main/features/import-v2/plugins/word/testing/write-docx.ts";
import { beginImport } from "./support/begin-import.ts";
import { itForAda } from "./support/settled-in.ts";

/**
 * Gives a time some minutes after 10:00 UTC on 1 May 2024, in whole seconds as text. Months count
 * from zero, so 4 is May; at(2) yields "1714557720".
 */
const at = (minute: number) => ({ date_unixtime: String(Date.UTC(2024, 4, 1, 10, minute) / 1000) });

/**
 * The second message has no text, so it can be shown only by its action. The third one gathers the
 * rest: a picture, an answer to message 1, a reaction, and a change at 1714557900, three minutes
 * after it was sent.
 */
const CHAT = {
  name: "Choir",
  type: "private_group",
  id: 5,
  messages: [
    { id: 1, type: "message", ...at(0), from: "Ann", from_id: "user1", text: "Who brings the cake?" },
    { id: 2, type: "service", ...at(1), actor: "Cy", actor_id: "user3", action: "group_call", text: "" },
    {
      id: 3,
      type: "message",
      ...at(2),
      from: "Bob",
      from_id: "user2",
      text: "I do!",
      photo: "photos/a.gif",
      reply_to_message_id: 1,
      edited_unixtime: "1714557900",
      edited: "2024-05-01T12:05:00",
      reactions: [{ type: "emoji", count: 2, emoji: "🎂", recent: [{ from: "Ann", from_id: "user1" }] }],
    },
  ],
};

itForAda("A chat is read with its replies, pictures and reactions", async ({ application, ada }) => {
  const folder = join(application.userDataFolder, "ChatExport");
  // The chat names its picture relative to the export folder, so the file has to lie at exactly
  // that path.
  writeFiles(folder, { "result.json": CHAT, "photos/a.gif": PIXEL });
  await beginImport(ada, "telegram");
  await ada.fill("Export", folder);
  await ada.click("button", "Import");
  await ada.read("Added 1 chat");

  await ada.press("Control+3");
  await ada.click("treeitem", /^Groups/);
  // Opens the group in the tree, as the chat below it can't be clicked before.
  await ada.press("ArrowRight");
  await ada.click("treeitem", /^Choir/);
  await ada.see("Group call");
  await ada.see("I do!");
  await ada.see("🎂 2");
  await ada.see("Edited");
  await ada.find("link", "Go to the message that this answers");

  // One decision for all pictures, which can be taken back.
  await ada.click("button", "Always show");
  await ada.find("button", "Undo");
  // The allowed picture must really stand in the text, not just be mentioned there.
  await ada.page.waitForSelector("section[aria-label=Text] img");
});

itForAda("An event says when and where it is, and how often", async ({ application, ada }) => {
  const file = join(application.userDataFolder, "Family.ics");
  // 1 March 2024 is a Friday and so fits the weekly rule, which has no end. The description holds
  // markup that must be read as text with a link, and of the two attachments one is an address and
  // the other is the picture itself.
  const lines = [
    "BEGIN:VCALENDAR",
    "VERSION:2.0",
    "BEGIN:VEVENT",
    "UID:a",
    "SUMMARY:Choir",
    "LOCATION:Town hall",
    "DTSTART;TZID=Asia/Tokyo:20240301T100000",
    "DTEND;TZID=Asia/Tokyo:20240301T113000",
    "RRULE:FREQ=WEEKLY;BYDAY=FR",
    "LAST-MODIFIED:20240215T080000Z",
    'DESCRIPTION:Please<br>bring <b>the</b> <a href="https://example.org/scores">scores</a>.',
    "ATTACH;FILENAME=Agenda:https://example.org/agenda",
    `ATTACH;VALUE=BINARY;ENCODING=BASE64;X-FILENAME=map.gif:${PIXEL.toString("base64")}`,
    "END:VEVENT",
    "END:VCALENDAR",
    "",
  ];
  // Calendar files end their lines with CR and LF; the empty last element gives the final line its
  // ending, too.
  writeFiles(application.userDataFolder, { "Family.ics": lines.join("\r\n") });
  await beginImport(ada, "ics-calendar");
  await ada.fill("Files", file);
  await ada.click("button", "Import");
  await ada.read("Added 1 event");

  await ada.press("Control+3");
  await ada.click("treeitem", /^Family/);
  await ada.see("Town hall");
  await ada.see("Every week on Friday");
  await ada.see("in Asia/Tokyo");
  await ada.see("bring the scores.");
  await ada.find("link", "scores");
  await ada.find("link", "Agenda");
  await ada.click("button", "Always show");
  await ada.page.waitForSelector("section[aria-label=Text] img");

  // Keeps the number of the open source and replaces the period behind it. A source must be open,
  // or the pattern finds nothing and the call throws. The period is passed as an argument because
  // the function runs in the page, where variables of the test don't exist.
  const showBetween = (from: string, to: string) =>
    ada.page.evaluate((period) => {
      const [source] = /^#\/browse\/\d+/.exec(window.location.hash)!;
      window.location.hash = `${source}?${period}`;
    }, `from=${from}&to=${to}`);
  await showBetween("2024-03-01", "2024-03-31");
  await ada.find("treeitem", /^Choir/);
  await ada.see("March 2024");
  await ada.click("radio", "Table");
  await ada.find("gridcell", /^Choir/);
  // The rule goes on without end, so years later there is still a Friday to show. In 2020, before
  // the first event, there is none.
  await showBetween("2030-06-01", "2030-06-30");
  await ada.find("treeitem", /^Choir/);
  await showBetween("2020-06-01", "2020-06-30");
  await ada.read("Nothing here takes place in this time.");

  // Among all entries, a calendar is one, by its last change.
  await ada.page.evaluate(() => {
    // The calendar's entry was last changed on 15 February, inside this period, while the event
    // itself begins on 1 March, outside of it.
    window.location.hash = "#/browse?from=2024-02-01&to=2024-02-29";
  });
  await ada.find("treeitem", /^Family/);
  // The line before has waited until the list was there. Without it, a list still loading would
  // pass as one without the event.
  expect(await ada.examine("treeitem", /^Choir/)).toBeUndefined();
});
