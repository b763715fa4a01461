/*
 * Follows what a person writes to the assistant to the request that reaches the model. One case
 * types a question before there is any model, restarts, adds a key and sends it. The other
 * attaches a note and a file and limits the sources that may be read. Both begin with the same
 * start function, which takes the scripted reply and the list of local models, and both take the
 * recorded requests as proof.
 */
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { ModelServices, type Replying } from "../src/main/services/agent/testing/model-services.ts";
import { beginImport } from "./support/begin-import.ts";
import { openSecureStorage } from "./support/open-secure-storage.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

const QUESTION = "When do tomatoes go into the bed?";

async function start(reply: Replying, localModels: ModelServices["localModels"]) {
  const services = await ModelServices.start(reply);
  onTestFinished(() => services.close());
  // Set before the application starts, so that it finds this list from its first look.
  services.localModels = localModels;
  const application = startApplication({ environment: services.environment });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  return { services, application, ada };
}

async function importNotes(ada: Person, folder: string): Promise<void> {
  await beginImport(ada, "markdown");
  await ada.drop(folder);
  await ada.click("button", "Import");
  await ada.read("Added");
}

it("A question waits for the first model, also over a restart, and is answered by it", {
  timeout: 120_000,
}, async () => {
  // The empty list leaves the application without a local model, which brings up the text below.
  const { services, application, ada } = await start(() => ({ text: "In May." }), []);
  await ada.click("link", "Ask");
  await ada.read("The assistant needs a language model");
  await ada.click("textbox", "Message");
  await ada.type(QUESTION);
  // Closes the page the way a person would, with its own handlers for leaving still run. The
  // question has been typed but not sent, and the application ends with its window.
  await ada.page.close({ runBeforeUnload: true });
  await application.ended;

  const { userDataFolder } = application;
  const again = startApplication({ userDataFolder, environment: services.environment });
  const later = new Person(await again.mainPage());
  await openSecureStorage(later.page);
  await later.click("link", "Ask");
  await later.click("button", "Add key for OpenAI");
  await later.fill("Your key for OpenAI", "sk-of-ada");
  await later.press("Enter");
  await later.read("Goes to OpenAI");
  // The question is back and the field has the focus, so the next Enter sends it without a click.
  await expect
    .poll(() => later.examine("textbox", "Message"))
    .toMatchObject({ value: QUESTION, focused: true });
  await later.press("Enter");
  await later.read("In May.");
  expect(services.requests.at(-1)).toMatchObject({ service: "openai", apiKey: "sk-of-ada" });
  expect(await later.examine("textbox", "Message")).not.toHaveProperty("value", QUESTION);
});

it("The assistant reads what is attached, and only the sources that are chosen", {
  timeout: 120_000,
}, async () => {
  // The first request gets a search call. Once its result is sent along, the request holds “call_”
  // and the model ends with plain text; without that turn it would search for ever.
  const find: Replying = ({ sent }) =>
    sent.includes("call_")
      ? { text: "All is said." }
      : { calls: [{ name: "vault_search_lexical", input: { query: "basil" } }] };
  const { services, ada } = await start(() => ({ text: "In May." }), [{ id: "qwen3-8b" }]);
  const folder = tempFolder();
  // Basil stands in both folders, so a search without limits would find both. The distinct words
  // around it tell which text was read.
  writeFiles(folder, {
    "Garden/Spring.md": "Tomatoes go into the sunny bed.\n\nBasil stands beside them.",
    "Kitchen/Soup.md": "Basil comes last into the secret soup.",
    "watering.txt": "Water on Mondays.",
  });
  // Two separate imports make two sources, which can be chosen one by one. The text file is not
  // imported but dropped into the conversation later.
  await importNotes(ada, join(folder, "Garden"));
  await importNotes(ada, join(folder, "Kitchen"));

  await ada.click("link", "Browse");
  await ada.click("treeitem", /Spring/, "right");
  await ada.click("menuitem", "Ask about this");
  await ada.find("button", "Remove Spring");
  await ada.click("button", /^May read/);
  // With only Kitchen chosen, the attached note from Garden lies outside what may be read, and the
  // window says so. Choosing Garden as well puts that right.
  await ada.click("checkbox", "Kitchen");
  await ada.read("It isn’t among what this conversation may read");
  await ada.click("checkbox", "Garden");
  await ada.press("Escape");
  await ada.drop(join(folder, "watering.txt"));
  await ada.find("button", "Remove watering.txt");
  await ada.read("Stays on this computer");
  await ada.click("textbox", "Message");
  await ada.type(QUESTION);
  await ada.press("Enter");
  await ada.read("In May.");
  // This model called no tool, so the note and the file can only have come along with the question
  // itself.
  const { sent } = services.requests.at(-1)!;
  for (const text of ["the sunny bed", "Water on Mondays", QUESTION]) expect(sent).toContain(text);

  // From here on the model searches by itself, which puts the choice of sources to the test.
  services.reply = find;
  await ada.click("link", /^Garden/, "right");
  await ada.click("menuitem", "Ask about this");
  await ada.find("button", "May read: Garden");
  await ada.click("textbox", "Message");
  await ada.type("Where is basil?");
  await ada.press("Enter");
  await ada.read("All is said.");
  // The last request carries the search result: the paragraph from Garden is in it, while the soup
  // from Kitchen is not, though it matches as well.
  expect(services.requests.at(-1)!.sent).toContain("stands beside them");
  expect(services.requests.at(-1)!.sent).not.toContain("secret soup");
  // From now on nothing else can be chosen.
  await expect.poll(() => ada.examine("button", /May read/)).toBeUndefined();
});
