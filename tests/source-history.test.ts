/*
 * Follows one source, a folder of notes, through its whole history: updates that add, change and
 * remove files, freeing space, going back to the first import, undoing that, and confirming a
 * removal. The folder on disk is changed between the steps, and each update waits for its outcome
 * before the next change. What a later step offers depends on how many files the source holds at
 * that point.
 */
import { rmSync } from "node:fs";
import { join } from "node:path";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { beginImport } from "./support/begin-import.ts";
import type { Person } from "./support/person.ts";
import { itForAda } from "./support/settled-in.ts";

itForAda(
  "A source shows what changed in it, frees space, goes back and forward again",
  { timeout: 120_000 },
  async ({ ada }) => {
    const folder = join(tempFolder(), "Diary");
    writeFiles(folder, {
      "monday.md": "# Monday\n\nWe sailed to the **old** harbour and had soup.",
      "tuesday.md": "# Tuesday\n\nIt rained all day.",
    });
    await beginImport(ada, "filesystem");
    await ada.find("heading", /^Import from/);
    await ada.drop(folder);
    await ada.click("button", "Import");
    await ada.read("Added");

    // Roughly 240,000 characters, which makes keeper.md by far the largest file of the diary.
    const nights = Array.from(
      { length: 300 },
      (_, night) => `Night ${night}. ${"The lamp turns. ".repeat(50)}`,
    );
    writeFiles(folder, { "keeper.md": nights.join("\n\n") });
    await update(ada, "Added 1 file");
    writeFiles(folder, { "monday.md": "# Monday\n\nWe sailed to the **new** harbour and had soup." });
    rmSync(join(folder, "tuesday.md"));
    // Of three files one goes and one changes, and this passes without a question, unlike the
    // removal of one of two further down.
    await update(ada, "Changed 1 file, removed 1");

    await openSource(ada);
    await ada.click("link", /^Changed 1 file/);
    await ada.read("We sailed to the **new** harbour");
    await ada.click("radio", "Removed");
    await ada.read("It rained all day.");

    await ada.click("link", "Diary");
    await ada.click("button", "Free space");
    await ada.click("checkbox", /^Clear those of “Diary”/);
    await ada.click("button", /^Free up to/);
    await ada.read("Freed");
    // The first click opens the form and the second confirms it, as both buttons bear the same
    // name.
    await ada.click("button", "Keep up to date");
    await ada.click("button", "Keep up to date");
    await ada.find("button", "Run Update of “Diary” now");

    await ada.click("link", "Imported 2 files");
    await ada.click("button", "Go back to here");
    // The source now holds monday.md and keeper.md. The first import knew no keeper.md, so going
    // back takes out one of these two and has to be confirmed.
    await ada.click("checkbox", "Yes, take out 1 of 2");
    await ada.find("checkbox", "Pause its schedule");
    await ada.click("button", "Go back");
    await ada.read("Its schedule is paused.");
    await ada.read("Same as now");
    // Undoing brings back the files and also lets the schedule go on that going back had paused.
    await ada.click("button", "Undo");
    await ada.read("“Diary” is again as it was before. Its schedule goes on.");
    await ada.click("link", "Diary");
    await ada.read("Taken back");

    // Leaves one file of two. The update stops and asks, and only the confirmed second try removes
    // the file from the source.
    rmSync(join(folder, "keeper.md"));
    await update(ada, "update again by hand and confirm the removal.");
    await ada.click("checkbox", "Yes, take out 1 of 2");
    await ada.click("button", "Try again");
    await ada.read("Removed 1 file");

    await ada.click("link", "Activity");
    await ada.click("link", /^Diary Went back to/);
    await ada.find("heading", "Diary");
  },
);

/**
 * Updates by hand from the menu of the source. The outcome may also be a refusal, and waiting for
 * it keeps later changes to the folder out of a running update.
 */
async function update(ada: Person, outcome: string): Promise<void> {
  await ada.click("link", /^Diary/, "right");
  await ada.click("menuitem", "Update now");
  await ada.click("button", "Update");
  await ada.read(outcome);
}

async function openSource(ada: Person): Promise<void> {
  await ada.click("link", /^Diary/, "right");
  await ada.click("menuitem", "About");
}
