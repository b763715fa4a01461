/*
 * Imports a folder of two notes and follows its entry in the activity list to the comparison of
 * what the source held with what arrived.
 */
import { join } from "node:path";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { beginImport } from "./support/begin-import.ts";
import { itForAda } from "./support/settled-in.ts";

itForAda("An import tells by itself how much of its source the vault shows", async ({ ada }) => {
  const folder = join(tempFolder(), "Diary");
  writeFiles(folder, {
    "monday.md": "# Monday\n\nWe sailed to the **old** harbour and had soup.",
    "tuesday.md": "# Tuesday\n\nIt rained all day.",
  });
  await beginImport(ada, "markdown");
  await ada.find("heading", /^Import from/);
  await ada.drop(folder);
  await ada.click("button", "Import");
  await ada.find("link", "Diary");
  await ada.click("link", "Activity");
  // The link's name already carries the verdict, so it is seen without opening the entry; the
  // counts behind it, here 2 of 2 notes, follow on its page.
  await ada.click("link", /^Diary Imported .* Matches its source\./);
  await ada.read("All 2 notes arrived.");
  await ada.read("What was counted");
});
