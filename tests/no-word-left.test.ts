import { chmodSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { expect, it, onTestFinished } from "vitest";
import type { ThreadListPage } from "../shared/agent/agent-threads.ts";
import { AgentIpcChannel } from "../shared/channels/agent.ts";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import type { ModelReplyCall } from "../src/main/services/agent/testing/model-reply.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { ask } from "./support/ask.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

/** Longer than a question that has just come ignores clicks. */
const SETTLED_MS = 700;
/** All that is said, attached, looked for and refused has a word that ends so. Text indexes leave out how words begin. */
const WORD = /\w*quokka/g;

function installCodex(folder: string): string {
  const path = join(folder, "codex");
  const program = join(import.meta.dirname, "support/codex-program.ts");
  writeFileSync(path, `#!/bin/sh\nexec "${process.execPath}" "${program}" "$@"\n`);
  chmodSync(path, 0o755);
  return path;
}

/**
 * Lists every marked word under the folder as "file: word", once for each file, so a failure names
 * where it was left.
 */
function findWords(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true, recursive: true })
    .filter((entry) => entry.isFile())
    .flatMap(({ parentPath, name }) => {
      // Read as latin1, each byte becomes one character, so databases and other binary files can
      // be searched like text. Without a match the result is null, hence the empty list.
      const words = readFileSync(join(parentPath, name), "latin1").match(WORD) ?? [];
      return [...new Set(words)].map((word) => `${name}: ${word}`);
    });
}

it("No word is left of conversations that were deleted or cleared", { timeout: 180_000 }, async () => {
  const services = await ModelServices.start();
  onTestFinished(() => services.close());
  // Queues one reply for each call and a closing text after them. With two calls, the first three
  // requests get call, call and text, and any later one gets "Hello." Without calls the text comes
  // first.
  const answerAfter = (...calls: readonly ModelReplyCall[]) => {
    const replies = [
      ...calls.map((call) => ({ calls: [call] })),
      { text: "That is all I know of answerquokka." },
    ];
    services.reply = () => replies.shift() ?? { text: "Hello." };
  };
  const folder = tempFolder();
  writeFiles(folder, { "filequokka.txt": "contentquokka on Mondays." });
  const application = startApplication({ environment: { HOME: folder, ...services.environment } });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  await ada.click("link", "Settings");
  await ada.click("link", "Connections");
  await ada.click("button", "Set up Codex");
  await ada.fill("Program", installCodex(folder));
  await ada.press("Enter");
  await ada.read("Ready, your subscription pays.");
  const say = async (message: string) => {
    await ada.click("textbox", "Message");
    await ada.type(message);
    await ada.press("Enter");
  };
  const decide = async (button: "Allow" | "Refuse") => {
    await ada.find("button", button);
    await wait(SETTLED_MS);
    await ada.click("button", button);
  };
  // Types right after the click, without choosing a field, so it relies on the focus being where
  // the comment goes.
  const refuse = async (comment: string) => {
    await decide("Refuse");
    await ada.type(comment);
    await ada.press("Enter");
  };

  await ada.click("link", "Ask");
  await ada.read("Stays on this computer");
  await ada.drop(join(folder, "filequokka.txt"));
  await ada.find("button", "Remove filequokka.txt");
  answerAfter(
    { name: "vault_search_lexical", input: { query: "searchquokka" } },
    { name: "project_create", input: { name: "projectquokka" } },
  );
  await say("Where are the questionquokka");
  await refuse("The commentquokka");
  await ada.read("That is all I know");

  await ada.click("link", "New");
  await ada.click("combobox", "Model");
  await ada.click("option", /GPT-5.5/);
  // Codex answers this one, so no replies are queued. It first has to be trusted and allowed to
  // answer.
  await say("Plan a project for codexquokka");
  await ada.click("checkbox", "I trust Codex on this computer");
  await ada.click("button", "Let Codex answer");
  await refuse("The refusalquokka");
  await ada.read("I found nothing");

  await ada.click("link", "New");
  await ada.click("combobox", "Model");
  await ada.click("option", "qwen3-8b");
  answerAfter();
  await say("Remember the memoryquokka");
  await ada.read("That is all I know");
  // The call that clears the memory needs the id of this conversation, which exists only after its
  // first question. It is found by the title, which contains the marked word.
  const { data } = (await ask(ada.page, AgentIpcChannel.LIST_THREADS, {})) as { data: ThreadListPage };
  const { id: threadId } = data.threads.find(({ title }) => title.includes("memoryquokka"))!;
  answerAfter({ name: "agent_clearMemory", input: { threadId } });
  // It stops its own answer with that.
  await say("Forget it");
  await decide("Allow");
  // The title had the marked word too, so it has to give way to a heading that begins with "Chat
  // ".
  await ada.find("heading", /^Chat /);

  await ada.click("link", /questionquokka/);
  await ada.read("That is all I know");
  // A second answer to the same question leaves the first behind as an earlier version, which is
  // the one that the checkbox below counts. Cancel keeps the conversation for the search that
  // follows.
  services.reply = () => ({ text: "Now I know the betterquokka." });
  await ada.click("button", "Ask again");
  await ada.read("Now I know");
  await ada.click("link", /questionquokka/, "right");
  await ada.click("menuitem", "Delete");
  await ada.find("checkbox", "Also delete 1 earlier version in the archive");
  await ada.click("button", "Cancel");

  const { userDataFolder } = application;
  const databases = join(userDataFolder, "config/database");
  // Shows that the search does find words while the conversations exist. Otherwise the empty
  // result at the end would prove nothing.
  expect(findWords(databases)).not.toEqual([]);
  for (const name of [/questionquokka/, /codexquokka/]) {
    await ada.click("link", name, "right");
    await ada.click("menuitem", "Delete");
    // Only this conversation was asked again and has an earlier version to delete along with it.
    if (name.source === "questionquokka") await ada.click("checkbox", /earlier version/);
    await ada.click("button", "Delete conversation");
    await expect.poll(() => ada.examine("link", name)).toBeUndefined();
  }
  // One is deleted in the middle of its answer, and the application ends right after.
  await ada.click("link", "New");
  // The answer never ends, so the conversation is still being written to when it is deleted.
  services.reply = () => ({ text: "It begins with halfquokka", ending: "never" });
  await say("Tell me about the lastquokka");
  await ada.read("It begins with halfquokka");
  const { data: open } = (await ask(ada.page, AgentIpcChannel.LIST_THREADS, {})) as { data: ThreadListPage };
  await ask(ada.page, AgentIpcChannel.DELETE_THREADS, {
    threadIds: open.threads.filter(({ title }) => title.includes("lastquokka")).map(({ id }) => id),
  });
  await ada.page.close({ runBeforeUnload: true });
  // The search waits for the end, so it sees the files as the application leaves them. It covers
  // the whole data folder, not only the databases.
  await application.ended;
  expect(findWords(userDataFolder)).toEqual([]);
});
