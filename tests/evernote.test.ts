/*
 * Takes two Evernote exports through a first import, an update and two repairs. The update brings
 * only one of the two files, and that without one of its old notes, so there is something to keep
 * and to report. The repairs depend on this history, as they read the copies both imports left
 * behind.
 */
import { globSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { writeEnex } from "../src/main/features/import-v2/plugins/evernote/testing/write-enex.ts";
import { PIXEL } from "../src/main/features/import-v2/plugins/word/testing/write-docx.ts";
import { beginImport } from "./support/begin-import.ts";
import { itForAda } from "./support/settled-in.ts";

/**
 * Noon in UTC falls on the same day in nearly all time zones, so the reminder reads March 1
 * wherever the test runs. The due date is a day later, which tells the two apart.
 */
const TASK = `<created>20240131T235959Z</created>
  <task><title>Feed the leaven</title><taskStatus>open</taskStatus><dueDate>20240302T120000Z</dueDate>
  <reminder><reminderDate>20240301T120000Z</reminderDate></reminder></task>`;

itForAda(
  "tells how many notes exports of Evernote hold, and brings them in",
  async ({ application, ada }) => {
    const paths = ["Baking.enex", "Garden.enex"].map((name) => join(application.userDataFolder, name));
    const attachments = [{ bytes: PIXEL, mime: "image/gif", name: "rye.gif" }];
    const body = "<div>Bake it for <b>an hour</b>.</div><ul><li>Rye</li><li>Salt</li></ul>";
    const rye = { title: "Rye bread", body, attachments, fields: TASK };
    // One inner list per file: two notes for Baking and one for Garden make the three that are
    // announced.
    const exports = [[rye, { title: "Spelt" }], [{ title: "Dill" }]];
    for (const [index, path] of paths.entries()) writeFileSync(path, writeEnex(exports[index]!));
    await beginImport(ada, "evernote");
    await ada.drop(...paths);
    await ada.read("3 notes and 1 attachment");
    await ada.click("button", "Import");
    await ada.click("link", /^Evernote/);
    await ada.find("treeitem", /^Dill/);
    await ada.click("treeitem", /^Rye bread/);
    await ada.read("Bake it for an hour.");
    await ada.read("rye.gif");
    await ada.read("Feed the leaven");
    await ada.read("Reminder on March 1, 2024");

    // An update from one notebook leaves alone what it lacks, and the other one, and says so now and later.
    writeFileSync(paths[0]!, writeEnex([rye, { title: "Teff" }]));
    await beginImport(ada, "evernote");
    await ada.drop(paths[0]!);
    await ada.click("radio", /^Update “Evernote”/);
    await ada.click("button", "Update");
    const kept = "Kept, as this export doesn’t hold them: “Spelt” and “Garden”";
    await ada.read(kept);
    // After a reload the message can only come from what was stored.
    await ada.page.reload();
    await ada.read(kept);
    await ada.page.click("main a[href^='#/imports/']");
    await ada.find("heading", "This import");
    await ada.read(`${kept}.`);

    // To repair it takes the copies of both imports.
    const repair = async () => {
      await ada.click("link", /^Evernote/, "right");
      await ada.click("menuitem", "Repair");
    };
    await ada.click("link", "Imports");
    await repair();
    await ada.click("button", "Repair");
    await ada.read("Nothing had changed");
    // The folders between are matched by a pattern, as their names aren't known here. With this
    // copy gone, only the one from the update is left to read for its notebook's neighbour, so
    // Garden can't be restored.
    for (const copy of globSync(join(application.userDataFolder, "vaults-data/**/data/Garden.enex")))
      rmSync(copy);
    // Nothing is confirmed this time: the refusal appears straight after the menu entry.
    await repair();
    await ada.read("Not repaired, as only the newest copy is read: “Garden.enex”");
  },
);
