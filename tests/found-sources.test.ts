/*
 * Lets the app search a home folder made for the test and import the calendar files it finds
 * there. The tests pass this folder as `HOME`, so results don't depend on the computer they run
 * on. They rewrite the files between searches to see changes noticed, also for a source that was
 * first imported by hand. The last one switches between two vaults and checks that a choice made
 * in one doesn't show up in the other.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { beginImport } from "./support/begin-import.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

/**
 * The name is also the UID. Renaming “Budget” to “Budget of next year” therefore makes another
 * meeting and leaves the old one missing from the file, which is what the tests read as “Kept”.
 */
const meeting = (name: string): readonly string[] => [
  "BEGIN:VEVENT",
  `UID:${name}`,
  `SUMMARY:${name}`,
  "DTSTART:20250102T100000Z",
  "DTEND:20250102T110000Z",
  "END:VEVENT",
];

/**
 * The calendar format ends lines with CR and LF; the empty last item gives the final line its
 * ending too.
 */
const calendar = (...meetings: readonly string[]): string =>
  ["BEGIN:VCALENDAR", "VERSION:2.0", "PRODID:test", ...meetings.flatMap(meeting), "END:VCALENDAR", ""].join(
    "\r\n",
  );

it("answers what there is on this computer, and imports what is chosen of it", async () => {
  const home = tempFolder();
  const documents = join(home, "Documents/old");
  mkdirSync(documents, { recursive: true });
  writeFileSync(join(documents, "work.ics"), calendar("Budget", "Team"));
  writeFileSync(join(documents, "family.ics"), calendar("Birthday"));
  const application = startApplication({ environment: { HOME: home } });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);

  await ada.click("link", "Imports");
  await ada.click("button", "What do I have on this computer?");
  await ada.click("checkbox", "Choose “work.ics”");
  await ada.click("button", "Import 1 source");
  await ada.find("button", "Open “work”");

  // “Team” stays, “Budget” is gone and “Budget of next year” is new, so the file is offered as
  // changed. The import adds to the source and keeps the meeting that the file no longer holds.
  writeFileSync(join(documents, "work.ics"), calendar("Budget of next year", "Team"));
  await ada.click("button", "Search again");
  await ada.find("heading", /^Changed since their import/);
  await ada.click("checkbox", "Choose “work.ics”");
  await ada.click("button", "Import 1 source");
  await ada.read("Kept, as this export doesn’t hold them: “Budget”");
  // With work.ics imported again and family.ics ignored, neither is left to choose from; the
  // ignored one stays within reach behind “Show 1 file”.
  await ada.click("button", "Ignore “family.ics”");
  await ada.find("button", "Show 1 file");
});

it("updates a source with its file, also when that was imported by hand", async () => {
  const home = tempFolder();
  const file = join(home, "Documents/work.ics");
  mkdirSync(join(home, "Documents"));
  writeFileSync(file, calendar("Budget", "Team"));
  const application = startApplication({ environment: { HOME: home } });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  await beginImport(ada, "ics-calendar");
  await ada.find("heading", /^Import from/);
  // The file reaches the app by being dropped here, not through the search. The search still has
  // to recognise it as the file behind the source “Calendar”.
  await ada.drop(file);
  await ada.click("button", "Import");
  await ada.read("Added 2 events");

  await ada.click("button", "What do I have on this computer?");
  await ada.click("button", "Show 1 file");
  writeFileSync(file, calendar("Budget of next year", "Team"));
  await ada.click("button", "Update “Calendar”");
  await ada.read("Kept, as this export doesn’t hold them: “Budget”");

  // A second change after the update, since a source updated from this list has to be compared
  // with its latest state, not with that of its first import.
  writeFileSync(file, calendar("Budget of last year", "Team"));
  await ada.click("button", "Search again");
  await ada.find("heading", /^Changed since their import/);
});

it("keeps what is chosen to its vault, where another one has other files by the same numbers", async () => {
  const home = tempFolder();
  mkdirSync(join(home, "Documents"));
  writeFileSync(join(home, "Documents/work.ics"), calendar("Budget"));
  const application = startApplication({ environment: { HOME: home } });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  // Ends when the file is listed but leaves it unchosen, so each caller decides about the choice.
  const search = async () => {
    await ada.click("link", "Imports");
    await ada.click("button", "What do I have on this computer?");
    await ada.find("checkbox", "Choose “work.ics”");
  };
  // The first vault gets its own search results before the second exists. Both then list a single
  // file, which is how their numbers can coincide.
  await search();
  await ada.click("button", "Vault: My Vault");
  await ada.click("menuitem", "New vault");
  await ada.fill("Name", "Letters");
  await ada.click("button", "Create vault");
  await ada.find("heading", "Letters");
  await search();
  await ada.click("checkbox", "Choose “work.ics”");
  // Shows that the choice took effect in this vault, so that its absence in the other one says
  // something.
  await ada.find("button", "Import 1 source");
  await ada.click("button", "Vault: Letters");
  await ada.click("menuitemradio", "My Vault");
  await ada.click("link", "Imports");
  // The list has to be there before the button is looked for; on a page still loading, the button
  // would be missing anyway.
  await ada.find("checkbox", "Choose “work.ics”");
  expect(await ada.examine("button", "Import 1 source")).toBeUndefined();
});
