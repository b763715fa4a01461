/*
 * Plays one long conversation in the running application against scripted model replies. The first
 * question uses up four replies: a search, a memory that needs permission, a document read and an
 * answer with citations. Whatever is asked after that gets an answer that never ends, which gives
 * time to queue a message, take it back, reload and stop. The steps build on each other, so a
 * reply or question added in the middle shifts all that follow.
 */
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import type { ModelReply } from "../src/main/services/agent/testing/model-reply.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { beginImport } from "./support/begin-import.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

/** Longer than a question that has just come ignores clicks. */
const SETTLED_MS = 700;

/**
 * Its content is looked for in the question for permission, so the person sees what would be
 * remembered before allowing it.
 */
const FACT = { category: "preference", content: "Ada takes the early ferry", confidence: 1 };

it("The assistant searches, asks, answers with its sources, and can be stopped, also after a reload", {
  timeout: 120_000,
}, async () => {
  // One entry is used per request to the model. Each tool call ends a request, and the next one
  // carries its result, so these four belong to a single question.
  const replies: ModelReply[] = [
    { reasoning: "First the notes.", calls: [{ name: "vault_search_lexical", input: { query: "ferry" } }] },
    { calls: [{ name: "memory_remember", input: FACT }] },
    { calls: [{ name: "vault_getDocument", input: { rootId: 1 } }] },
    { text: ["It leaves ", "at **eight** [S1, B1], as ever [S9], says {{block:2}}, not {{block:999}}."] },
  ];
  // Served once the list above is empty. Its text arrives, but the answer stays open until the
  // application hangs up.
  const unended: ModelReply = { text: "The crossing takes", ending: "never" };
  const services = await ModelServices.start(() => replies.shift() ?? unended);
  onTestFinished(() => services.close());
  const ada = new Person(await startApplication({ environment: services.environment }).mainPage());
  await settleIn(ada);
  const folder = tempFolder();
  writeFiles(folder, { "Travel/Timetable.md": "The ferry leaves at eight." });
  await beginImport(ada, "markdown");
  await ada.drop(join(folder, "Travel"));
  await ada.click("button", "Import");
  await ada.read("Added");
  const seeFieldFocused = () =>
    expect.poll(() => ada.examine("textbox", "Message")).toMatchObject({ focused: true });
  // Waits for the field to have the focus before typing, since keys go to whatever is focused and
  // would otherwise get lost.
  const say = async (text: string) => {
    await ada.read("Stays on this computer");
    await seeFieldFocused();
    await ada.type(text);
    await ada.press("Enter");
  };

  await ada.click("link", "Ask");
  await say("When does my ferry leave?");
  await ada.read("Ada takes the early ferry");
  await ada.click("button", "Search for words “ferry”");
  await ada.find("button", /^Timetable.*The ferry leaves/);
  // The question for permission has to be older than the time in which it ignores clicks, or the
  // click on Allow would have no effect.
  await new Promise((resolve) => setTimeout(resolve, SETTLED_MS));
  await ada.click("button", "Allow");
  // The two pieces of text are joined and the asterisks have become formatting, so the sentence
  // reads on without them.
  await ada.read("It leaves at eight");
  await seeFieldFocused();
  // S9 was never handed out as a source, so it is marked instead of linked. Likewise block 2 below
  // becomes a button with its text, while 999 is named as missing.
  await ada.page.waitForSelector('[title="The assistant has read no such source."]');
  await ada.find("button", "The ferry leaves at eight.");
  await ada.read("not entry 999");
  // S1 and B1 stem from the same document, so they share one entry that bears both numbers.
  await ada.find("button", "1, 2 Timetable");
  await ada.click("button", /^Source 1: /);
  await ada.find("treeitem", /^Timetable/);

  await ada.click("link", "Ask");
  await say("How long is it?");
  await ada.read("The crossing takes");
  await ada.drop(join(folder, "Travel/Timetable.md"));
  await ada.find("button", "Remove Timetable.md");
  // The answer before is still running, so this message waits and can be taken back. Its text and
  // its attached file must both return to the field.
  await say("And back?");
  await ada.click("button", "Take back");
  await expect.poll(() => ada.examine("button", "Take back")).toBeUndefined();
  expect(await ada.examine("textbox", "Message")).toMatchObject({ value: "And back?" });
  await ada.find("button", "Remove Timetable.md");
  // The answer is still open while the page reloads, and must afterwards be there with its stop
  // button.
  await ada.page.reload();
  await ada.read("The crossing takes");
  await ada.click("button", "Stop the answer");
  await ada.read("Stopped");
  // Stopping has to reach the model's server too: the last request must be hung up, not merely
  // hidden from the page.
  await expect.poll(() => services.requests.at(-1)!.hungUp.aborted).toBe(true);
  await ada.page.reload();
  await ada.read("The crossing takes");
  await ada.read("Stopped");
  // What a search found long ago can still be seen.
  await ada.click("button", "Search for words “ferry”");
  await ada.find("button", /^Timetable.*The ferry leaves/);
});
