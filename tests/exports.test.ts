/*
 * Exports from several places in the window and compares the written files with what was asked
 * for. The first test takes a source, a single document, a collection and a folder in turn, and
 * later steps lean on earlier ones: the single document is compared with its copy in the source's
 * export, and then fills the collection. The second test exports everything and then only the
 * ticked sources. File dialogs are answered from a JSON file, so both tests know where the output
 * lands.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { beginChatGptImport, beginImport } from "./support/begin-import.ts";
import { writeChatGptExport } from "./support/chatgpt-export.ts";
import { importNotes } from "./support/import-notes.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

const PATIENCE = { timeout: 180_000 };

/**
 * Goes through subfolders too and takes only Markdown, so original files that come along don't
 * disturb the counts.
 */
const readDocuments = (folder: string): string[] =>
  readdirSync(folder, { recursive: true, encoding: "utf8" })
    .filter((name) => name.endsWith(".md"))
    .map((name) => readFileSync(join(folder, name), "utf8"));

it("A person takes a source and a collection out of the vault as files", PATIENCE, async () => {
  const folder = tempFolder();
  const output = join(folder, "output");
  const dialogs = join(folder, "dialogs.json");
  mkdirSync(output);
  const lisbon = join(folder, "Lisbon.md");
  // The dialog for a folder is answered with a list of paths, the one for saving with a single
  // path.
  writeFileSync(dialogs, JSON.stringify({ "Where should the export go?": [output], "Save File": lisbon }));
  const application = startApplication({ environment: { KESTRUNE_E2E_DIALOGS: dialogs } });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  const goTo = (place: string) =>
    ada.page.evaluate((hash) => {
      window.location.hash = hash;
    }, place);
  // Waits for the chosen folder to be shown before the export is started. `told` is a further text
  // to wait for; left out, it is the folder once more.
  const exportIt = async (told = output) => {
    await ada.click("menuitem", "Export");
    await ada.click("button", "Choose folder");
    await ada.read(output);
    await ada.read(told);
    await ada.click("button", "Export");
  };
  writeChatGptExport(join(folder, "chatgpt"), 20);
  await beginChatGptImport(ada);
  await ada.drop(join(folder, "chatgpt"));
  await ada.click("button", "Import");
  await ada.read("Added");

  await goTo("#/sources");
  await ada.click("button", /^More/);
  await exportIt();
  await ada.read("Exported “ChatGPT”: 27 documents");
  // The source holds many documents, so the one compared later is picked by its heading, and it
  // must have been written just once.
  const exported = readDocuments(output).filter((text) => text.includes("# Four days in Lisbon"));
  expect(exported).toHaveLength(1);
  expect(exported[0]).toMatch(/^---\ncreated: "/);

  await goTo("#/sources/1");
  await ada.read("Last export");

  await goTo("#/browse?filter=Lisbon");
  await ada.click("treeitem", /Four days in Lisbon/);
  // The button belongs to an open document, so the command that follows has something to export.
  await ada.find("button", "Find in this document");
  await ada.press("Control+K");
  await ada.type("Export as Markdown");
  await ada.press("Enter");
  await ada.read("Exported “Four days in Lisbon”");
  // A document exported by itself lacks the header that the source's export puts on top. The
  // pattern takes the text from the opening `---` to the first closing one and the blank line
  // after it, so what remains starts at the document's own text. The `s` flag lets the dot run
  // across several header lines.
  expect(readFileSync(lisbon, "utf8")).toBe(exported[0]!.replace(/^---\n.*?\n---\n\n/s, ""));

  await ada.click("treeitem", /Four days in Lisbon/, "right");
  await ada.click("menuitem", "Add to a collection");
  await ada.find("combobox", "Find or name a collection");
  await ada.type("Reading");
  await ada.press("Enter");
  await ada.click("link", /^Reading/);
  await ada.click("button", "More for this collection");
  await exportIt();
  await ada.read("Exported “Reading”: 1 document");
  // The folder's name begins with the collection's, and the rest of it isn't relied on.
  const snapshot = readdirSync(output).find((name) => name.startsWith("Reading"))!;
  expect(readDocuments(join(output, snapshot))).toEqual([expect.stringContaining("# Four days in Lisbon")]);

  writeFiles(join(folder, "Papers"), {
    "Trips/Lisbon.txt": "Trams",
    "Trips/2024/Porto.txt": "Bridges",
    "Bills/May.txt": "Rent",
  });
  await beginImport(ada, "filesystem");
  await ada.find("heading", /^Import from/);
  await ada.drop(join(folder, "Papers"));
  await ada.click("button", "Import");
  await ada.read("Added 3 files");
  await goTo("#/browse?filter=Trips");
  await ada.click("treeitem", /^Trips/, "right");
  // “Trams” has 5 bytes and “Bridges” 7, which makes 12. “Rent” lies in another folder and doesn't
  // count.
  await exportIt("Your files come along, about 12 bytes.");
  await ada.read("Exported “Trips”: 2 documents");
  const papers = readdirSync(join(output, "Papers"), { recursive: true, encoding: "utf8" });
  // The paths start at the source, so “Trips” stays in them although only that folder was
  // exported. Sorting makes the order independent of how the disk lists them.
  expect(papers.filter((name) => name.endsWith(".md")).sort()).toEqual([
    "Trips/2024/Porto.md",
    "Trips/Lisbon.md",
  ]);

  await goTo("#/activity?show=tasks");
  await ada.read("Export · 1 document");
});

it("A person takes everything along, or the sources that are ticked", PATIENCE, async () => {
  const folder = tempFolder();
  const output = join(folder, "output");
  const dialogs = join(folder, "dialogs.json");
  mkdirSync(output);
  writeFileSync(dialogs, JSON.stringify({ "Where should the export go?": [output] }));
  const application = startApplication({ environment: { KESTRUNE_E2E_DIALOGS: dialogs } });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  await importNotes(ada, "Diary", { "monday.md": "Rain." });
  await importNotes(ada, "Work", { "plan.md": "Ship it.", "done.md": "Nothing." });
  await ada.press("Control+K");
  await ada.type("New project");
  await ada.click("option", "New project");
  await ada.fill("Name", "Garden");
  await ada.press("Enter");
  await ada.click("textbox", "Document");
  await ada.type("Sow beans");
  // Unlike its namesake in the first test it opens no menu, as the callers have already reached
  // the export.
  const exportIt = async () => {
    await ada.click("button", "Choose folder");
    await ada.read(output);
    await ada.click("button", "Export");
  };

  await ada.press("Control+K");
  // The word isn't part of the command's name, which must be found by it all the same.
  await ada.type("backup");
  await ada.click("option", "Export everything");
  await ada.find("heading", "Export everything");
  await exportIt();
  // One note in Diary, two in Work and the document of the project Garden.
  await ada.read("Exported “Everything”: 4 documents");
  // The folder was empty until now, so its first entry is this export. It has to be read before
  // the next export adds another.
  const [everything = ""] = readdirSync(output);
  expect(readdirSync(join(output, everything))).toEqual(expect.arrayContaining(["Diary", "Garden", "Work"]));
  expect(readDocuments(join(output, everything, "Garden"))).toEqual(["Sow beans\n"]);

  await ada.page.evaluate(() => {
    window.location.hash = "#/sources";
  });
  await ada.click("checkbox", "Select all sources");
  await ada.click("button", "Export");
  await ada.find("heading", "Export 2 sources");
  await exportIt();
  // A project isn't a source, so Garden's document is left out and three of the four remain.
  await ada.read("Exported “2 sources”: 3 documents");
});
