/*
 * Follows sources from their first import to the end of their schedule, each test with an
 * application of its own. A dropped export is updated and repaired, an import killed while writing
 * is done again after a restart, a failure is still explained after the window lost its storage,
 * and a schedule is made, run, paused, changed and ended. Exports are rewritten in place between
 * the steps, so the counts show what an update really took in.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { beginChatGptImport, beginImport } from "./support/begin-import.ts";
import { writeChatGptExport } from "./support/chatgpt-export.ts";
import { Person } from "./support/person.ts";
import { itForAda, settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";
import { untilStage } from "./support/until-stage.ts";

it("A source is dropped, brought up to date with a chosen file and repaired", {
  timeout: 120_000,
}, async () => {
  const folder = tempFolder();
  const exported = join(folder, "export");
  const dialogs = join(folder, "dialogs.json");
  const song = join(folder, "a.mp3");
  writeChatGptExport(exported);
  // Only exports of ChatGPT have it.
  writeFileSync(join(exported, "user.json"), "{}");
  // A song on its own, which is turned down with a hint to drop its folder.
  writeFileSync(song, "");
  // The file that the dialog will answer with is the export in the same folder, so rewriting it
  // later is enough to offer a newer one.
  writeFileSync(dialogs, JSON.stringify({ "Select File": [join(exported, "conversations.json")] }));
  const application = startApplication({ environment: { KESTRUNE_E2E_DIALOGS: dialogs } });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);

  await ada.drop(song);
  await ada.read("This comes in only with its folder. Drop the folder.");
  await ada.drop(exported);
  await ada.find("heading", "Import from ChatGPT");
  await ada.click("button", "Import");
  await ada.read("Added 7 conversations");

  // The export now holds 7 + 3 = 10 conversations, of which only the three new ones may be added.
  writeChatGptExport(exported, 3);
  await ada.click("link", /^ChatGPT/, "right");
  await ada.click("menuitem", "Update from a newer export");
  await ada.click("button", "Choose file");
  await ada.click("button", "Update");
  await ada.read("Added 3 conversations");

  await ada.click("link", /^ChatGPT/, "right");
  await ada.click("menuitem", "Repair");
  await ada.click("button", "Repair");
  // The repair reads the same export again and finds all of it in place.
  await ada.read("Nothing had changed");
  await ada.click("link", "Activity");
  await ada.click("radio", "Tasks");
  await expect
    .poll(async () => (await ada.listNodes()).filter(({ name }) => /^ChatGPT Update/.test(name ?? "")).length)
    .toBe(2);
});

it("An import that was cut off is done once more", { timeout: 120_000 }, async () => {
  const exported = tempFolder();
  // Enough to be written for some seconds.
  writeChatGptExport(exported, 4000);
  const first = startApplication();
  const before = new Person(await first.mainPage());
  await settleIn(before);
  await before.drop(join(exported, "conversations.json"));
  // The wait begins before the click, so that the stage cannot pass unseen. It is awaited only
  // after the click, since nothing would start otherwise.
  const isWriting = untilStage(before.page, "persistence");
  await before.click("button", "Import");
  await isWriting;
  // This signal cannot be handled, so the application gets no chance to tidy up or to note that
  // the import was cut off.
  first.process.kill("SIGKILL");
  await first.ended;

  // Takes over the folder of the killed application, where the unfinished import is to be found.
  const second = startApplication({ userDataFolder: first.userDataFolder });
  const after = new Person(await second.mainPage());
  await after.read("Not complete");
  await after.click("link", /^ChatGPT/, "right");
  await after.click("menuitem", "About");
  await after.read("This source is not complete");
  await after.click("button", "Import it again");
  // First to what was open there, then to the list.
  await after.click("link", "Imports");
  await after.click("link", "Imports");
  const told = () => after.page.evaluate(() => document.body.textContent!);
  // The 4,000 further conversations and the seven that each export holds.
  await until(async () => (await told()).includes("Added 4,007 conversations"), 60_000);
});

itForAda("Why an import failed is known even to a window that has forgotten it", async ({ ada }) => {
  const folder = tempFolder();
  writeChatGptExport(folder);
  const conversations = join(folder, "conversations.json");
  // Keeps the first 5,000 bytes, which end in the middle of the second conversation.
  writeFileSync(conversations, readFileSync(conversations).subarray(0, 5000));
  await beginChatGptImport(ada);
  await ada.fill("Export", folder);
  await ada.click("button", "Import");
  const reason = "Failed. The file breaks off in conversation 2.";
  await ada.read(reason);
  // After this and the reload the window knows nothing of the import, so the reason has to come
  // from what the application itself has kept.
  await ada.page.evaluate(() => localStorage.clear());
  await ada.page.reload();
  await ada.read(reason);
});

itForAda(
  "A source is kept up to date by a schedule, which can be paused, changed and ended",
  async ({ ada }) => {
    const home = join(tempFolder(), ".claude");
    writeSession(home, "cat");
    await beginImport(ada, "claude-code-local");
    await ada.find("heading", /^Import from Claude Code/);
    await ada.drop(home);
    await ada.fill("Name", "Pets");
    await ada.click("button", "Import");
    await ada.click("button", "Keep up to date");
    // Shows that the form is open, before the button of the same name is clicked to confirm it.
    await ada.find("heading", "When should “Pets” be updated?");
    await ada.click("button", "Keep up to date");
    await ada.click("link", /^Pets/, "right");
    await ada.click("menuitem", "About");
    await ada.read("Every day at 3:00 AM");

    // A second session beside the first, so the run of the schedule has something to bring in and
    // the source grows from one conversation to two.
    writeSession(home, "dog");
    await ada.click("button", "Run Update of “Pets” now");
    await ada.read("Last run just now.");
    await ada.read("2 conversations");

    // The menu closes with each choice, so it is opened anew every time.
    const choose = async (item: string) => {
      await ada.click("button", "More about Update of “Pets”");
      await ada.click("menuitem", item);
    };
    await choose("Pause");
    await ada.read("Paused");
    await choose("Change time");
    await ada.click("combobox", "How often");
    await ada.click("option", "Every hour");
    await ada.click("button", "Change time");
    await ada.read("Every hour");
    await choose("End");
    await ada.click("button", "End schedule");
    // The offer to make a schedule returns only when none is left.
    await ada.find("button", "Keep up to date");
  },
);

/** As Claude Code keeps it. */
function writeSession(home: string, sessionId: string): void {
  const said = [
    { type: "user", message: { role: "user", content: `Draw a ${sessionId}` } },
    { type: "assistant", message: { role: "assistant", content: "Here it is" } },
  ];
  // One line for each record. The index keeps the ids apart within a session, as in “cat-0” and
  // “cat-1”.
  const lines = said.map((record, index) =>
    JSON.stringify({
      sessionId,
      uuid: `${sessionId}-${index}`,
      timestamp: "2025-01-01T00:00:00Z",
      ...record,
    }),
  );
  // The second session goes into the same project folder, which the recursive option allows to
  // exist already.
  const folder = join(home, "projects", "-work-pets");
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, `${sessionId}.jsonl`), `${lines.join("\n")}\n`);
}
