/*
 * Imports folders from disk through the app's own pages, as a person would, and updates them
 * afterwards. The first test takes one folder from the look inside before the import, through a
 * scheduled update that brings in a new file, to a rename on disk after which the source is
 * pointed at the new path. The second checks that a file without readable text is reported by an
 * update that finds nothing changed. Each test builds its folder in a fresh temporary place, and
 * its steps depend on the ones before.
 */
import { renameSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { beginImport } from "./support/begin-import.ts";
import { itForAda } from "./support/settled-in.ts";

itForAda("A folder is looked into, imported and kept up to date", async ({ ada }) => {
  const folder = join(tempFolder(), "Papers");
  writeFiles(folder, {
    "letters/dear.md": "# Dear Bob\n\nThe **boat** is yours.",
    "letters/2024/rent.txt": "Rent",
    "photos/sea.png": "",
    ".hidden": "",
  });
  // The link counts as a file of its own: dear.md, rent.txt, sea.png and latest.md make the 4
  // files announced below, in letters, letters/2024 and photos. The hidden file is reported apart.
  symlinkSync("dear.md", join(folder, "letters/latest.md"));
  await beginImport(ada, "filesystem");
  await ada.find("heading", /^Import from/);
  await ada.drop(folder);
  await ada.read("4 files in 3 subfolders");
  await ada.read("Left out: 1 hidden");
  await ada.click("button", "Import");
  await ada.read("Added 4 files");
  await ada.click("button", "Keep up to date");
  await ada.click("button", "Keep up to date");

  await ada.click("link", /^Papers/, "right");
  await ada.click("menuitem", "About");
  // Written after the import, so the next run has exactly one file to add: 4 become 5.
  writeFileSync(join(folder, "new.txt"), "The rye is ripe.");
  await ada.click("button", "Run Update of “Papers” now");
  await ada.read("5 files");
  await ada.click("radio", "List");
  await ada.click("treeitem", /^letters/);
  await ada.click("treeitem", /^dear.md/);
  await ada.read("The boat is yours.");
  await ada.click("treeitem", /^new.txt/);
  await ada.read("The rye is ripe.");

  const moved = `${folder} of Ada`;
  // With the folder renamed, the path the source remembers leads nowhere. Dropping the new path
  // below has to continue the same source, which is why the update finds nothing changed instead
  // of adding all files again.
  renameSync(folder, moved);
  await ada.click("link", /^Papers/, "right");
  await ada.click("menuitem", "Update now");
  await ada.read("There is nothing at this path.");
  await ada.drop(moved);
  await ada.click("button", "Update");
  await ada.read("Nothing had changed");
});

itForAda(
  "Documents that can’t be read are named after each update, also when nothing has changed",
  async ({ ada }) => {
    const folder = join(tempFolder(), "Contracts");
    // Plain words under a .docx name can't be opened as a document. The file still counts among
    // the 2 added, and only its text is left out.
    writeFiles(folder, { "dear.md": "Dear Bob", "contract.docx": "No document any more" });
    await beginImport(ada, "filesystem");
    await ada.find("heading", /^Import from/);
    await ada.drop(folder);
    await ada.click("button", "Import");
    await ada.read("Added 2 files");
    // Ends once the Update button is there, without pressing it, so a caller can also walk away
    // from the open page.
    const openUpdate = async () => {
      await ada.click("link", /^Contracts/, "right");
      await ada.click("menuitem", "Update now");
      await ada.find("button", "Update");
    };
    await openUpdate();
    // Nobody is asked about the folder elsewhere.
    await ada.click("button", "Import something");
    await ada.find("heading", "Import something");
    // Opened a second time because the visit to the import page left the first one unused.
    await openUpdate();
    await ada.click("button", "Update");
    await ada.read("Nothing had changed. Left out: the text of 1 file");
    await ada.click("link", "Left out: the text of 1 file");
    await ada.read("contract.docx");
    await ada.read("Nothing had changed");
  },
);
