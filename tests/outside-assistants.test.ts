/*
 * Takes one person through the started application with an outside assistant: import a folder of
 * notes, set up Codex in the settings, then put messages to it under Ask. The steps build on one
 * another, since the first answer comes from the imported note and messages go to Codex only once
 * it is ready. The first application is closed in the middle of an answer. A second one, started
 * on the same user data folder, must show what was said until then and carry the conversation on.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { it } from "vitest";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { beginImport } from "./support/begin-import.ts";
import { installCodex } from "./support/install-codex.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

/** Longer than a question that has just come ignores clicks. */
const SETTLED_MS = 700;
/**
 * Serves twice: it is typed as the first message, and after the restart it finds the link to that
 * conversation.
 */
const QUESTION = "Where is the basil";

it("An assistant outside answers from the vault once the user agrees, also while the page is loaded anew", {
  timeout: 120_000,
}, async () => {
  const folder = tempFolder();
  writeFiles(folder, { "Garden/Herbs.md": "The basil stands in the sunny bed." });
  // Only the path is handed over at the start. The file is written just before the window is
  // closed.
  const dialogs = join(folder, "dialogs.json");
  const environment = { HOME: folder, KESTRUNE_E2E_DIALOGS: dialogs };
  const application = startApplication({ environment });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  await beginImport(ada, "markdown");
  await ada.drop(join(folder, "Garden"));
  await ada.click("button", "Import");
  await ada.read("Added");

  await ada.click("link", "Settings");
  await ada.click("link", "Connections");
  await ada.read("Codex was not found on this computer.");
  await ada.click("button", "Set up Codex");
  await ada.fill("Program", installCodex(folder));
  await ada.press("Enter");
  await ada.read("Ready, your subscription pays.");

  await ada.click("link", "Ask");
  await ada.read("Goes to OpenAI through Codex");
  await ada.click("textbox", "Message");
  await ada.type(QUESTION);
  await ada.press("Enter");
  await ada.click("checkbox", "I trust Codex on this computer");
  await ada.click("button", "Let Codex answer");
  await ada.read("It stands in the sunny bed");

  await ada.click("textbox", "Message");
  await ada.type("Plan a project for herbs");
  await ada.press("Enter");
  await ada.read("The program “Codex” asks");
  // The question is still open here, so the new page has to bring back both it and the text before
  // it.
  await ada.page.reload();
  await ada.read("That takes a project.");
  await new Promise((resolve) => setTimeout(resolve, SETTLED_MS));
  await ada.click("button", "Allow");
  await ada.read("There it is.");

  await ada.click("textbox", "Message");
  await ada.type("Plan a long project for roses");
  await ada.press("Enter");
  await ada.read("The program “Codex” asks");
  await new Promise((resolve) => setTimeout(resolve, SETTLED_MS));
  await ada.click("button", "Allow");
  await ada.read("Now I think about it.");
  // Has to be on disk before the page is closed, so that a dialog asking whether to quit finds its
  // answer.
  writeFileSync(dialogs, JSON.stringify({ "Quit Kestrune?": "Quit" }));
  // With runBeforeUnload the call does not wait until the page is gone, hence the separate wait
  // for the application's end.
  await ada.page.close({ runBeforeUnload: true });
  await application.ended;

  const { userDataFolder } = application;
  const later = new Person(await startApplication({ userDataFolder, environment }).mainPage());
  await later.click("link", "Ask");
  await later.click("link", new RegExp(QUESTION));
  await later.read("It stands in the sunny bed");
  await later.find("button", /Search for words/);
  await later.find("button", /Herbs$/);

  await later.read("Now I think about it.");
  await later.read("Interrupted when Kestrune closed");
  await later.click("textbox", "Message");
  await later.type("Go on");
  await later.press("Enter");
  await later.read("That is there already.");
});
