/*
 * Ends the app while an export is running, by force or in order, and checks what is left of it. On
 * disk, whatever the export began must be marked as incomplete. After a second start with the same
 * options, the export has to appear as interrupted both in the list of tasks and with its source.
 * The signal must fall between the start and the end of the export, so the test watches the
 * browser's storage for the running state.
 */
import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { importNotes } from "./support/import-notes.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

it.each(["SIGKILL", "SIGTERM"] as const)(
  "After %s in the middle of an export, it is told to be interrupted, and nothing looks complete",
  { timeout: 180_000 },
  async (signal) => {
    const folder = tempFolder();
    const output = join(folder, "output");
    const dialogs = join(folder, "dialogs.json");
    mkdirSync(output);
    writeFileSync(dialogs, JSON.stringify({ "Where should the export go?": [output] }));
    // Both starts share these, so the second finds the data the first left behind.
    const options = {
      userDataFolder: join(folder, "user-data"),
      environment: { KESTRUNE_E2E_DIALOGS: dialogs },
    };
    const first = startApplication(options);
    const ada = new Person(await first.mainPage());
    await settleIn(ada);
    await importNotes(ada, "Letters", { "To Ann.md": "Dear Ann", "To Ben.md": "Dear Ben" });
    await ada.page.evaluate(() => {
      window.location.hash = "#/sources";
    });
    await ada.click("button", /^More/);
    await ada.click("menuitem", "Export");
    await ada.click("button", "Choose folder");
    await ada.read(output);
    // Set up before the click, as a small export could be over before a later look. While nothing
    // is stored the condition is undefined, and the waiting goes on.
    const begun = ada.page.waitForFunction(() =>
      localStorage.getItem("kestrune.exports")?.includes('"running"'),
    );
    await ada.click("button", "Export");
    await begun;
    // The browser writes what it remembers with a delay.
    if (signal === "SIGKILL") await ada.page.evaluate(() => localStorage.removeItem("kestrune.exports"));
    first.process.kill(signal);
    await first.ended;
    // An empty folder passes as well: what matters is that no name lacks the mark.
    expect(readdirSync(output).filter((name) => !name.endsWith("(incomplete)"))).toEqual([]);

    const again = new Person(await startApplication(options).mainPage());
    // The page has to be built up first; before that, the link to a running export would be
    // missing in any case.
    await again.find("link", "Home");
    expect(await again.examine("link", /^Export of/)).toBeUndefined();
    for (const place of ["#/activity?show=tasks", "#/sources/1"]) {
      await again.page.evaluate((hash) => {
        window.location.hash = hash;
      }, place);
      await again.read("Interrupted");
      await again.read("Kestrune was closed before it was done.");
    }
  },
);
