/*
 * Schedules an export of one source, runs it while another vault is open, and finally deletes the
 * source to see the schedule go too. The steps build on each other within one application, and the
 * folder dialog is answered from a file. Switching vaults in between shows that the export belongs
 * to its own vault and not to the one on screen.
 */
import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { importNotes } from "./support/import-notes.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

it("A regular export goes on with its own vault, and ends with its source", {
  timeout: 180_000,
}, async () => {
  const folder = tempFolder();
  const output = join(folder, "output");
  const dialogs = join(folder, "dialogs.json");
  mkdirSync(output);
  writeFileSync(dialogs, JSON.stringify({ "Where should the export go?": [output] }));
  const application = startApplication({ environment: { KESTRUNE_E2E_DIALOGS: dialogs } });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  const goTo = (place: string) =>
    ada.page.evaluate((hash) => {
      window.location.hash = hash;
    }, place);
  await importNotes(ada, "Garden", { "roses.md": "# Roses\n\nCut them in March." });

  await goTo("#/sources");
  await ada.click("button", /^More/);
  await ada.click("menuitem", "Export");
  await ada.click("button", "Choose folder");
  await ada.read(output);
  const earliest = new Date();
  await ada.click("button", "Export regularly");
  // Waiting for the heading makes sure that the next click on "Export regularly" meets the
  // schedule's form and not the button just used.
  await ada.find("heading", /^When should/);
  const time = await ada.page.$eval('input[type="time"]', (field) => (field as HTMLInputElement).value);
  const clock = (date: Date) => date.toTimeString().slice(0, 5);
  // The field starts with the present time, and the minute may change between click and check: at
  // 10:59:59, both 10:59 and 11:00 are right.
  expect([clock(earliest), clock(new Date())]).toContain(time);
  await ada.click("button", "Export regularly");
  await ada.read("will be exported regularly");

  await ada.click("button", "Vault: My Vault");
  await ada.click("menuitem", "New vault");
  await ada.fill("Name", "Work");
  await ada.click("button", "Create vault");
  await ada.find("button", "Vault: Work");
  await ada.click("link", "Settings");
  await ada.click("link", "Schedules");
  await ada.click("button", "Run Export of “Garden” in “My Vault” now");
  // The output folder was empty at first, so a manifest at any depth shows that the export ran.
  await until(() =>
    readdirSync(output, { recursive: true }).some((name) => String(name).endsWith("_export_manifest.json")),
  );
  await ada.read("Last run");

  await ada.click("button", "Vault: Work");
  await ada.click("menuitemradio", "My Vault");
  await ada.find("button", "Vault: My Vault");
  await goTo("#/sources");
  await ada.click("button", /^More/);
  await ada.click("menuitem", "Delete");
  await ada.click("button", "Delete source");
  await ada.click("link", "Settings");
  await ada.click("link", "Schedules");
  await ada.read("Nothing is scheduled");
});
