import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { it } from "vitest";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

const meeting = (name: string) =>
  [
    ...["BEGIN:VCALENDAR", "VERSION:2.0", "PRODID:test", "BEGIN:VEVENT", `UID:${name}`],
    ...[
      `SUMMARY:${name}`,
      "DTSTART:20250102T100000Z",
      "DTEND:20250102T110000Z",
      "END:VEVENT",
      "END:VCALENDAR",
      "",
    ],
  ].join("\r\n");

it("answers what there is on this computer, and imports what is chosen of it", async () => {
  const home = tempFolder();
  const documents = join(home, "Documents/old");
  mkdirSync(documents, { recursive: true });
  writeFileSync(join(documents, "work.ics"), meeting("Budget"));
  writeFileSync(join(documents, "family.ics"), meeting("Birthday"));
  const application = startApplication({ environment: { HOME: home } });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);

  await ada.click("link", "Imports");
  await ada.click("button", "What do I have on this computer?");
  await ada.click("checkbox", "Choose “work.ics”");
  await ada.click("button", "Import 1 source");
  await ada.find("button", "Read “work”");

  writeFileSync(join(documents, "work.ics"), meeting("Budget of next year"));
  await ada.click("button", "Search again");
  await ada.find("heading", /^Changed since their import/);
  await ada.click("checkbox", "Choose “work.ics”");
  await ada.click("button", "Import 1 source");
  await ada.read("Added 1 text, removed 1 text");
  await ada.click("button", "Ignore “family.ics”");
  await ada.find("button", "Show 1 file");
});
