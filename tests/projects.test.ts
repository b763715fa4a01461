/*
 * Follows one project from its creation to its deletion and checks what it covers on the way. Two
 * imported sources give it something to choose from, and an application entry made for the test
 * starts a conversation on a signal. Once that conversation exists, widening the project needs the
 * person's consent. Later steps put a collection into two projects, undo an archiving and delete
 * the project, after which the imported source must still be there.
 */
import { join } from "node:path";
import { it } from "vitest";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { beginImport } from "./support/begin-import.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

it("A project covers what its user chooses, and asks before conversations see more", {
  timeout: 120_000,
}, async () => {
  const application = startApplication({ entry: join(import.meta.dirname, "support/talking-projects.ts") });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  await importNotes(ada, "Letters", { "bo.md": "# To Bo\n\nThe flat has a view of the harbour." });
  await importNotes(ada, "Diary", {
    "monday.md": "# Monday\n\nThe harbour was closed.",
    "tuesday.md": "Rain.",
  });

  await ada.press("Control+K");
  await ada.type("New project");
  await ada.press("Enter");
  await ada.find("heading", "New project");
  await ada.type("Moving");
  await ada.click("checkbox", "Letters");
  await ada.click("button", "Create");
  await ada.read("Covers: “Letters”");
  await ada.click("radio", "Sources");
  // Just bo.md, since the diary has not been chosen.
  await ada.read("1 entry in 1 source");

  application.process.kill("SIGUSR2");
  // A signal brings no reply, so the test waits for the line in the output. The conversation has
  // to exist before the project is widened, or there would be nobody to ask about.
  await until(() => application.output.includes("BEGUN: 1"));
  await ada.click("button", "Change");
  await ada.click("searchbox", "Words to look for");
  await ada.type("closed");
  await ada.read("1 passage, such as in “monday”");
  // Keeps "closed" as a choice and leaves the field for further words.
  await ada.click("button", "Add");
  await ada.type("rain");
  await ada.read("1 passage, such as in “tuesday”");
  // Clears "rain", which was only tried out. The project must later name "closed" alone.
  await ada.press("Control+A");
  await ada.press("Delete");
  await ada.click("button", "Save");
  await ada.find("heading", "Let “Which movers to ask” see more?");
  // Going back must keep the choices made so far: the question after the next Save names both the
  // notes and "closed".
  await ada.click("button", "Back");
  await ada.click("checkbox", /^All Markdown notes/i);
  await ada.click("button", "Save");
  await ada.read("could then also read all Markdown notes and whatever mentions “closed”");
  await ada.click("button", "Let it see more");
  await ada.read("All Markdown notes and whatever mentions “closed”.");
  // All Markdown notes are bo.md, monday.md and tuesday.md, from Letters and Diary.
  await ada.read("3 entries in 2 sources");

  await ada.press("Control+K");
  await ada.type("New collection");
  await ada.press("Enter");
  await ada.fill("Name", "Boxes");
  await ada.click("button", "Create");
  await ada.click("button", "More for this collection");
  await ada.click("menuitem", "Add to a project");
  await ada.click("checkbox", "Moving");
  await ada.click("button", "Done");
  await ada.read("Projects: Moving");
  await ada.click("link", "Moving");
  await ada.click("radio", "Documents");
  await ada.read("Collections: Boxes");
  await ada.click("link", /^Boxes/, "right");
  await ada.click("menuitem", "Add to a project");
  await ada.click("button", "New project");
  await ada.fill("Name", "Cellar");
  await ada.click("button", "Create");
  await ada.find("button", "Cellar");
  // Adding the collection to Cellar must not take it out of Moving.
  await ada.read("Collections: Boxes");
  await ada.click("link", "Moving");

  await ada.click("button", "More for this project");
  await ada.click("menuitem", "Archive");
  await ada.read("This project is archived.");
  await ada.click("button", "Undo");
  await ada.click("link", "Moving", "right");
  await ada.click("menuitem", "Delete");
  await ada.fill("Type “Moving” to go on", "Moving");
  await ada.click("button", "Delete project");
  await ada.read("Its own documents");
  // Deleting a project takes its own documents, not the sources it covered.
  await ada.find("link", /^Letters/);
});

async function importNotes(ada: Person, name: string, files: Record<string, string>): Promise<void> {
  const folder = join(tempFolder(), name);
  writeFiles(folder, files);
  await beginImport(ada, "markdown");
  await ada.find("heading", /^Import from/);
  await ada.drop(folder);
  // The choice of a new source is not offered in every import, so it is looked for first and
  // clicked only if it is there.
  if (await ada.examine("radio", /new source/)) await ada.click("radio", /new source/);
  await ada.click("button", "Import");
  await ada.read("Added");
}
