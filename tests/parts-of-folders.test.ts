/*
 * Imports folders through the window and compares the counts it shows with the files written
 * beforehand. One folder is narrowed by patterns, depth and hidden files, and its update starts
 * from the same choices. Another loses most of its files only after a confirmation, and a third
 * holds a calendar that is imported again as a source of its own. Each test writes its own
 * temporary folder.
 */
import { join } from "node:path";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { beginImport } from "./support/begin-import.ts";
import { itForAda } from "./support/settled-in.ts";

itForAda("People choose what of a folder is imported, and later updates keep to it", async ({ ada }) => {
  const folder = join(tempFolder(), "Papers");
  writeFiles(folder, {
    "dear.md": "Dear Bob",
    ".plan": "Boat",
    "disk.iso": "",
    "drafts/old.md": "Old",
    "letters/2024/rent.txt": "Rent",
    "letters/2024/may/tax.txt": "Tax",
  });
  await beginImport(ada, "filesystem");
  await ada.find("heading", /^Import from/);
  await ada.drop(folder);
  // Six files are written, but .plan is hidden and not counted yet. The subfolders are drafts,
  // letters, letters/2024 and letters/2024/may.
  await ada.read("5 files in 4 subfolders");
  await ada.click("DisclosureTriangle", "Options");
  await ada.click("checkbox", "Bring hidden files and folders too");
  await ada.fill("Leave out", "*.iso\n/drafts/\n");
  await ada.click("combobox", "Subfolders");
  await ada.click("option", "2 levels");
  // With .plan there are 6. The patterns take out disk.iso and drafts/old.md, and the depth takes
  // out tax.txt, which lies three folders down. That leaves dear.md, .plan and rent.txt.
  await ada.read("3 files in 3 subfolders");
  await ada.read("Left out: 2 as you wish");
  await ada.click("button", "Import");
  await ada.read("Added 3 files");

  await ada.click("link", /^Papers/, "right");
  await ada.click("menuitem", /^Update/);
  await ada.read("3 files in 3 subfolders");
  await ada.fill("Leave out", "*.iso");
  // Without the pattern for drafts, old.md comes back: 3 + 1 = 4. The depth still holds, so
  // tax.txt stays out.
  await ada.read("4 files in 4 subfolders");
  await ada.click("button", "Update");
  await ada.click("link", /^Papers/);
  await ada.find("treeitem", /^drafts/);
});

itForAda("Most of a folder is left out only after a yes, and then as one has chosen", async ({ ada }) => {
  const folder = join(tempFolder(), "Household");
  const bills = Array.from({ length: 60 }, (_, index) => [`bills/${index}.txt`, `Bill ${index}`]);
  writeFiles(folder, { "plan.txt": "Paint the door.", ...Object.fromEntries(bills) });
  await beginImport(ada, "filesystem");
  await ada.find("heading", /^Import from/);
  await ada.drop(folder);
  await ada.click("button", "Import");
  await ada.read("Added 61 files");

  await ada.click("link", /^Household/, "right");
  await ada.click("menuitem", /^Update/);
  await ada.click("DisclosureTriangle", "Options");
  await ada.fill("Leave out", "bills");
  await ada.click("button", "Update");
  await ada.click("checkbox", "Yes, take out 60 of 61");
  // The first Update stopped to ask, so it has to be started again once the box is ticked.
  await ada.click("button", "Try again");
  await ada.read("Removed 60 files");
});

itForAda("A calendar among the files of a folder can become a source of its own", async ({ ada }) => {
  const folder = join(tempFolder(), "Club");
  const event = ["BEGIN:VEVENT", "UID:1", "SUMMARY:Regatta", "DTSTART:20260102T100000Z", "END:VEVENT"];
  // The empty last element makes the joined text end with a line break.
  const calendar = ["BEGIN:VCALENDAR", "VERSION:2.0", "PRODID:test", ...event, "END:VCALENDAR", ""];
  writeFiles(folder, { "races.ics": calendar.join("\r\n"), "rules.txt": "Be kind." });
  await beginImport(ada, "filesystem");
  await ada.find("heading", /^Import from/);
  await ada.drop(folder);
  await ada.click("button", "Import");
  await ada.click("link", /^Club/);
  await ada.click("treeitem", /^races.ics/);
  await ada.click("button", "Import as a source of its own");
  await ada.read("Import from Calendar");
  await ada.click("button", "Import");
  await ada.find("link", /^Calendar/);
});
