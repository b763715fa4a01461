/*
 * Plays one long conversation in the running application against scripted model services. A folder
 * of notes is imported first, so that a search has something to find. Then a question with an
 * attached file is asked, changed, followed by one that is stopped, and at last by one that a
 * daily cost limit refuses. The parts share one conversation and one list of recorded requests, so
 * each relies on what the part before it left behind.
 */
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import type { ModelReply } from "../src/main/services/agent/testing/model-reply.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { beginImport } from "./support/begin-import.ts";
import { openSecureStorage } from "./support/open-secure-storage.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

/**
 * The word occurs in the imported note. It is also what the conversation shows as the name of the
 * step, which is counted further down.
 */
const SEARCH = { name: "vault_search_lexical", input: { query: "basil" } };

it("A conversation keeps what was attached and done, and tells what it rests on and costs", {
  timeout: 150_000,
}, async () => {
  // The script looks at what a request carries. Without the note's words the model asks for a
  // search; once the search result has brought "stands beside" along, it answers in text. So an
  // answer proves that the search really ran over the imported note.
  const services = await ModelServices.start(({ sent }) =>
    sent.includes("stands beside") ? { text: "Beside the tomatoes [S1]." } : { calls: [SEARCH] },
  );
  onTestFinished(() => services.close());
  services.localModels = [];
  const ada = new Person(await startApplication({ environment: services.environment }).mainPage());
  await settleIn(ada);
  await openSecureStorage(ada.page);
  const folder = tempFolder();
  writeFiles(folder, {
    "Garden/Spring.md": "Basil stands beside the tomatoes.",
    "watering.txt": "Water on Mondays.",
  });
  await beginImport(ada, "markdown");
  await ada.drop(join(folder, "Garden"));
  await ada.click("button", "Import");
  await ada.read("Added");

  await ada.click("link", "Ask");
  await ada.click("button", "Add key for OpenAI");
  await ada.fill("Your key for OpenAI", "sk-of-ada");
  await ada.press("Enter");
  await ada.read("Goes to OpenAI");
  // This file lies beside the imported folder, not in it. Its text can therefore reach the model
  // only as an attachment, which the check on the last request below relies on.
  await ada.drop(join(folder, "watering.txt"));
  await ada.find("button", "Remove watering.txt");
  await ada.click("textbox", "Message");
  await ada.type("Where is basil?");
  await ada.press("Enter");
  await ada.read("Beside the tomatoes");

  await ada.click("button", "About this conversation");
  await ada.read("What the answers rest on");
  await ada.read("tokens read");
  // A changed question takes its files along.
  await ada.click("button", "Change the question");
  // The cursor goes behind the old question first, so that the typed words continue it: "Where is
  // basil?" becomes "Where is basil? And water?".
  await ada.press("End");
  await ada.type(" And water?");
  await ada.press("Enter");
  await ada.read("Where is basil? And water?");
  await ada.read("Beside the tomatoes");
  expect(services.requests.at(-1)!.sent).toContain("Water on Mondays");

  // Stopped before its first word.
  const replies: ModelReply[] = [{ calls: [SEARCH] }];
  const begun = services.requests.length;
  // The first request takes the search from the queue. Later ones find the queue empty and get a
  // reply without words that never ends, so the answer is still open when it is stopped.
  services.reply = () => replies.shift() ?? { text: [], ending: "never" };
  await ada.click("textbox", "Message");
  await ada.type("More?");
  await ada.press("Enter");
  // One request is answered with the search, the next carries its result and hangs: two more than
  // before. Stopping earlier could hit the search instead of the wait for the first word.
  await expect.poll(() => services.requests.length, { timeout: 15_000 }).toBe(begun + 2);
  await ada.click("button", "Stop the answer");
  await ada.read("Stopped");
  // After a reload the window has to show what was stored, not what it still remembered.
  await ada.page.reload();
  await ada.read("Stopped");
  // The stopped answer made one search, and the question before it accounts for the other. A
  // leftover from before the question was changed would make it three.
  const steps = (await ada.listNodes()).filter(({ name }) => name === "Search for words “basil”");
  expect(steps).toHaveLength(2);
  await ada.find("button", /^watering\.txt/);

  await ada.click("link", "Settings");
  await ada.click("link", "Assistant");
  // Typed with a decimal comma; the refusal below has to name the same amount as $0.01.
  await ada.fill("Most for one day, in dollars", "0,01");
  await ada.press("Enter");
  await ada.click("link", "Ask");
  await ada.read("Goes to OpenAI");
  await ada.click("textbox", "Message");
  await ada.type("And now?");
  await ada.press("Enter");
  await ada.read("all answers of one day may cost no more than $0.01");
});
