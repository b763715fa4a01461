/*
 * Cuts imports off, or makes their records look cut off, and checks what the window tells the user
 * afterwards. Two tests kill the process during an import and start a second one on the same user
 * data folder. The other three let an import finish, rewrite the run records that the page keeps
 * in localStorage under "kestrune.import-runs", and reload so that the page starts from the
 * altered records.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { it } from "vitest";
import { ImportRunEventType } from "../shared/channels/import.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { beginImport } from "./support/begin-import.ts";
import { importNotes } from "./support/import-notes.ts";
import { Person } from "./support/person.ts";
import { itForAda, settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { startLongImport } from "./support/start-long-import.ts";
import { untilStage } from "./support/until-stage.ts";

/**
 * Club A to Club T: 65 is the code of "A" and the index ends at 19. No name is the beginning of
 * another, so a pattern such as ^Club A matches one source only.
 */
const CLUBS = Array.from({ length: 20 }, (_, index) => `Club ${String.fromCharCode(65 + index)}`);

/**
 * Writes a calendar with exactly one event, which is why each source is later expected to show "1
 * event". The lines end in CRLF, as iCalendar asks for.
 */
function writeCalendar(folder: string, name: string): string {
  const event = ["BEGIN:VEVENT", "UID:1", `SUMMARY:${name} meets`, "DTSTART:20240101T100000Z", "END:VEVENT"];
  const path = join(folder, `${name}.ics`);
  writeFileSync(path, ["BEGIN:VCALENDAR", "VERSION:2.0", ...event, "END:VCALENDAR"].join("\r\n"));
  return path;
}

it("Files that were to become a source each are all named after a crash, and come in when tried again", {
  timeout: 180_000,
}, async () => {
  const folder = tempFolder();
  const first = startApplication();
  const ada = new Person(await first.mainPage());
  await settleIn(ada);
  await beginImport(ada, "ics-calendar");
  await ada.find("heading", /^Import from/);
  await ada.drop(...CLUBS.map((name) => writeCalendar(folder, name)));
  await ada.click("combobox", "What the files become");
  await ada.click("option", "One for each file");
  // Not awaited here: the promise resolves at the second completed import, and none has been
  // started yet. The listener has to be asked for before the click on Import, or early completions
  // would go uncounted.
  const areTwoDone = ada.page.evaluate(
    (channel) =>
      new Promise<void>((resolve) => {
        let count = 0;
        window.kestrune.on(channel, () => {
          count += 1;
          if (count === 2) resolve();
        });
      }),
    ImportRunEventType.IMPORT_COMPLETED,
  );
  await ada.click("button", "Import");
  await areTwoDone;
  // At this point at least two of the twenty are done. SIGKILL can't be handled by the process, so
  // nothing gets tidied up on the way out.
  first.process.kill("SIGKILL");
  await first.ended;

  const again = new Person(await startApplication({ userDataFolder: first.userDataFolder }).mainPage());
  await again.find("link", "Home");
  await again.page.evaluate(() => {
    window.location.hash = "#/imports";
  });
  // All twenty have to be named, the finished ones as well as those that never had their turn.
  for (const name of CLUBS) await again.read(name);
  await again.page.waitForSelector("section[aria-label='Now']", { hidden: true });
  // At least two were completed, so at most 18 are left. Some more may have finished before the
  // kill took effect, so the pattern takes any number from 10 to 19.
  await again.click("button", /^Try all 1\d again$/);
  // Those that were done before the crash and those that were tried again end up alike, each with
  // its single event.
  for (const name of CLUBS) await again.find("link", new RegExp(`^${name}.*1 event`));
});

it("A source whose first import was cut off says so where its entries would stand", {
  timeout: 60_000,
}, async () => {
  const first = startApplication();
  const ada = new Person(await first.mainPage());
  await settleIn(ada);
  // The wait is set up before the import starts and awaited after it, so that the stage can't pass
  // unnoticed.
  const hasBegun = untilStage(ada.page, "extraction");
  await startLongImport(ada.page);
  await hasBegun;
  first.process.kill("SIGKILL");
  await first.ended;

  const again = new Person(await startApplication({ userDataFolder: first.userDataFolder }).mainPage());
  await again.click("link", /^Notes/);
  await again.read("This source is not complete");
  await again.find("button", "Import it again");
});

itForAda("An import that ended while no window heard of it is told in full", async ({ ada }) => {
  await importNotes(ada, "Letters", { "Tea.md": "Green or black?" });
  await ada.page.evaluate(() => {
    const key = "kestrune.import-runs";
    const runs: object[] = JSON.parse(localStorage.getItem(key)!);
    // JSON.stringify leaves out keys that are undefined, so the stored runs lose endedAt and
    // outcome altogether and look as if they were still going on.
    const running = runs.map((run) => ({ ...run, state: "running", endedAt: undefined, outcome: undefined }));
    localStorage.setItem(key, JSON.stringify(running));
  });
  // The text expected after this can't come from the stored outcome, which has just been removed.
  await ada.page.reload();
  await ada.read("Added 1 note");
});

itForAda("An interrupted import that is tried again leads to the new one", async ({ ada }) => {
  await importNotes(ada, "Plans", { "Boat.md": "Paint it green." });
  await ada.page.evaluate(() => {
    const key = "kestrune.import-runs";
    // Only the first run is changed. The others are written back as they were and in the same
    // order.
    const [run, ...others]: { importId: string }[] = JSON.parse(localStorage.getItem(key)!);
    const interrupted = { ...run, state: "interrupted", outcome: undefined };
    localStorage.setItem(key, JSON.stringify([interrupted, ...others]));
    // Set before the reload, so that the page comes up on this very run.
    window.location.hash = `#/imports/${run!.importId}`;
  });
  await ada.page.reload();
  await ada.click("button", "Try again");
  await ada.find("heading", "Imports");
});

itForAda(
  "An update of which nobody knows the file any more asks for it, and doesn’t read an older one",
  async ({ ada }) => {
    const folder = tempFolder();
    await beginImport(ada, "ics-calendar");
    await ada.find("heading", /^Import from/);
    await ada.drop(writeCalendar(folder, "Club"));
    await ada.click("button", "Import");
    await ada.read("Calendar: Added");
    // As after a power cut, which the browser's own notes don't survive.
    await ada.page.evaluate(() => {
      const key = "kestrune.import-runs";
      const [first]: { importId: string }[] = JSON.parse(localStorage.getItem(key)!);
      // An update that points to the finished import by its id. Spread after the first run, it
      // replaces the id, operation and source of that run, and the undefined source is dropped
      // when the record is written as JSON.
      const ofUpdate = {
        importId: "2",
        datastoreGuid: first!.importId,
        operation: "update",
        source: undefined,
      };
      const cutOff = { ...first, ...ofUpdate, state: "interrupted" };
      // The list is replaced as a whole, so the finished run, which could still tell of its file,
      // is gone from it.
      localStorage.setItem(key, JSON.stringify([{ ...cutOff, startedAt: Date.now() }]));
      window.location.hash = "#/imports/2";
    });
    await ada.page.reload();
    await ada.click("button", "Try again");
    await ada.read("Please choose the files again.");
  },
);
