/*
 * Checks what an update does with records that the source holds and the dropped files lack. They
 * stay unless somebody ticks the box that takes them out, and losing most of a source needs a
 * second yes. Each case imports first and then drops files that differ, reading the outcome from
 * the page. The last one checks that files dropped together still find the source that each of
 * them made.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect } from "vitest";
import { pack } from "../src/main/features/import-v2/archives/testing/pack.ts";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { writeChatGptExport } from "./support/chatgpt-export.ts";
import { itForAda } from "./support/settled-in.ts";

itForAda("An older export of an account takes nothing out of its source", async ({ ada }) => {
  const folder = tempFolder();
  // The count comes on top of seven conversations that the export has anyway: 193 makes the 200 of
  // the newer one, 3 makes 10 for the older.
  const write = (name: string, furtherCount: number) => {
    writeChatGptExport(folder, furtherCount);
    // Read and packed at once, since the next call writes its export into the same folder.
    const content = readFileSync(join(folder, "conversations.json"));
    // Both archives name the same user, which marks them as exports of one account.
    const user = { name: "user.json", content: JSON.stringify({ id: "ann" }) };
    writeFileSync(join(folder, name), pack({ name: "conversations.json", content }, user));
    return join(folder, name);
  };
  const older = write("older.zip", 3);
  await ada.drop(write("newer.zip", 193));
  await ada.click("button", "Import");
  await ada.read("Added 200 conversations");

  await ada.drop(older);
  await ada.read("What is new or changed comes in. Nothing is taken out.");
  await ada.click("button", "Update");
  await ada.read("Nothing had changed. Kept, as this export doesn’t hold them: ");
  // The count beside the source still stands at 200, so the ten conversations of the older export
  // have replaced nothing.
  await ada.find("link", /^ChatGPT.* 200/);

  // Whoever wants just that is asked once more, as it is most of the source.
  await ada.drop(older);
  await ada.click("checkbox", "Take out what is missing here");
  await ada.click("button", "Update");
  // The older export holds 10 of the 200, so 190 would go. The first click on Update removes
  // nothing yet and brings up this box.
  await ada.click("checkbox", "Yes, take out 190 of 200");
  await ada.click("button", "Try again");
  await ada.read("Removed 190 conversations");
});

/**
 * The name is also the UID, so an event can be recognised in a later file. Lines end in CRLF as
 * iCalendar asks, and the empty last entry gives the final line break.
 */
const calendar = (...names: readonly string[]) =>
  [
    "BEGIN:VCALENDAR",
    ...names.flatMap((name) => [
      "BEGIN:VEVENT",
      `UID:${name}`,
      `SUMMARY:${name}`,
      "DTSTART:20250102T100000Z",
      "END:VEVENT",
    ]),
    "END:VCALENDAR",
    "",
  ].join("\r\n");

itForAda("What a newer calendar lacks goes only when somebody says so", async ({ ada }) => {
  const folder = tempFolder();
  const path = join(folder, "club.ics");
  writeFiles(folder, { "club.ics": calendar("Regatta", "Dinner", "Meeting") });
  await ada.drop(path);
  await ada.click("button", "Import");
  await ada.read("Added 3 events");

  // Dinner is the only difference. The other two events are written exactly as before, so nothing
  // counts as new or changed.
  writeFiles(folder, { "club.ics": calendar("Regatta", "Meeting") });
  await ada.drop(path);
  await ada.click("button", "Update");
  await ada.read("Nothing had changed. Kept, as this export doesn’t hold them: “Dinner”");

  // The same file again, now with the box ticked: what was kept a moment ago is removed.
  await ada.drop(path);
  await ada.click("checkbox", "Take out what is missing here");
  await ada.click("button", "Update");
  await ada.read("Removed 1 event");

  await ada.drop(path);
  // Waits for the box of the new drop before its state is read. The tick from the last update must
  // not carry over, or a later one would remove records unasked.
  await ada.find("checkbox", "Take out what is missing here");
  expect(await ada.examine("checkbox", "Take out what is missing here")).toMatchObject({ checked: false });
});

/**
 * Ends with a line break, so cards can be put one after another in a file.
 */
const card = (name: string) => `BEGIN:VCARD\nVERSION:3.0\nFN:${name}\nEND:VCARD\n`;

itForAda(
  "Files that are sources by themselves go on with their own when they come together",
  async ({ ada }) => {
    const folder = tempFolder();
    const paths = ["friends.vcf", "crew.vcf"].map((name) => join(folder, name));
    writeFiles(folder, { "friends.vcf": card("Ann"), "crew.vcf": card("Bob") });
    await ada.drop(...paths);
    await ada.click("combobox", "What the files become");
    await ada.click("option", "One for each file");
    await ada.click("button", "Import");
    await ada.find("button", "Open “friends”");
    await ada.find("button", "Open “crew”");

    // Each file keeps its old card, and they gain one and two. The different counts show that each
    // went to its own source.
    writeFiles(folder, {
      "friends.vcf": card("Ann") + card("Cy"),
      "crew.vcf": card("Bob") + card("Dee") + card("Eve"),
    });
    await ada.drop(...paths);
    await ada.read("Update “friends”");
    await ada.click("button", "Import all 2");
    await ada.read("Added 1 contact");
    await ada.read("Added 2 contacts");
  },
);
