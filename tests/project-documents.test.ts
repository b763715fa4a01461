/*
 * Tests that what a person writes in a project's documents is kept, through edits by others,
 * crashes, a locked vault and the closing of the window, and that it can be exported as files. The
 * tests type into the real editor and compare three views of the text: the lines on the page, the
 * blocks answered over the project channel, and the rows in the vault's database. Restarts use the
 * user data folder of the application that ended, so whatever the second one shows must have been
 * kept there.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, it, onTestFinished } from "vitest";
import { ProjectIpcChannel } from "../shared/channels/projects.ts";
import { VaultIpcChannel } from "../shared/channels/vault.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { wait } from "../src/main/libs/wait.ts";
import { ask } from "./support/ask.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

it("A person writes in a project while others do, and nothing is lost", { timeout: 120_000 }, async () => {
  const first = startApplication();
  const ada = new Person(await first.mainPage());
  await settleIn(ada);
  const project = await createProject(ada, "Garden");
  await ada.click("link", "Garden");
  await ada.click("textbox", "Document");

  await ada.type("# Beds\nSoil is **wet**\n- sow\nweed\n");
  await ada.press("Tab");
  await ada.type("deeply\n\n```\nlet a;\n```\nend");
  // The editor carries the list on by itself, so "weed" gets a dash, and Tab sets "deeply" one
  // level in. The empty line typed after it ends the list and does not stay as a line of its own.
  const text = ["# Beds", "Soil is **wet**", "- sow", "- weed", "  - deeply", "```", "let a;", "```", "end"];
  expect(await written(ada)).toEqual(text);

  await ada.press(
    "Control+Home",
    "ArrowDown",
    "ArrowDown",
    "Home",
    "Backspace",
    "Backspace",
    "Control+Enter",
  );
  // The keys lead to the start of "sow". The first Backspace takes its dash away, the second joins
  // it to the line above, and Control+Enter turns the joined line into a task.
  expect((await written(ada))[1]).toBe("- [ ] Soil is **wet**sow");
  // One undo for each of the three changes.
  await ada.press("Control+Z", "Control+Z", "Control+Z");
  expect(await written(ada)).toEqual(text);
  await ada.press("Control+A", "Control+X");
  // An emptied document still has one line.
  expect(await written(ada)).toEqual([""]);
  await ada.press("Control+V");
  expect(await written(ada)).toEqual(text);

  const keyboard = await ada.page.createCDPSession();
  await ada.press("Control+Home", "End");
  // Goes through the browser's debugging protocol, since plain key presses cannot compose text.
  // The composition is only provisional: the insertText below replaces it, so just the final
  // character may stay.
  await keyboard.send("Input.imeSetComposition", { text: "にわ", selectionStart: 2, selectionEnd: 2 });
  await keyboard.send("Input.insertText", { text: "庭" });

  // Not awaited here, so that the blocks below are created while the keys still come in.
  const typing = ada.type(" and everything that grows in them, be it wanted or not".repeat(3));
  for (const content of ["Water them", "Buy seeds"]) {
    await ask(ada.page, ProjectIpcChannel.CREATE_DOCUMENT_BLOCK, { ...project, content });
  }
  await typing;
  // The typed text has to stay whole in the first line, with the two new blocks at the end in the
  // order they were created.
  await expect
    .poll(() => written(ada))
    .toEqual([expect.stringMatching(/^# Beds庭 and .* not$/), ...text.slice(1), "Water them", "Buy seeds"]);
  const last = await written(ada);
  // What is typed reaches the vault a little later than the page, hence the polling.
  await expect.poll(() => stored(ada, project)).toBe(last.join("\n"));

  await ada.click("button", "New document");
  await ada.type("Plans");
  await ada.press("Enter");
  // Typing goes to whatever has the focus, so the new document must have it before the next keys.
  await expect.poll(() => ada.examine("textbox", "Plans")).toMatchObject({ focused: true });
  await ada.type("> next year");
  await ada.click("button", "Document");
  await expect.poll(() => written(ada)).toEqual(last);

  // SIGKILL cannot be caught, so the application has no chance to save anything on its way out.
  first.process.kill("SIGKILL");
  await first.ended;
  const second = startApplication({ userDataFolder: first.userDataFolder });
  const again = new Person(await second.mainPage());
  await again.click("link", "Garden");
  await again.find("textbox", "Document");
  expect(await written(again)).toEqual(last);
  await again.click("button", "Plans");
  await again.find("textbox", "Plans");
  expect(await written(again)).toEqual(["> next year"]);
});

it("What could not be saved before a crash is there again", { timeout: 120_000 }, async () => {
  const first = startApplication();
  const ada = new Person(await first.mainPage());
  await settleIn(ada);
  const { vaultId } = await createProject(ada, "Garden");
  // A second connection to the same database, by which the test can look at rows and hold the lock
  // itself.
  const vault = new Database(join(first.userDataFolder, "config/vaults", vaultId, `${vaultId}.db`));
  onTestFinished(() => void vault.close());
  await ada.click("link", "Garden");
  await ada.click("textbox", "Document");
  await ada.type("Saved");
  // Has to be stored before the lock is taken, so that only the rest of the text is held back.
  await expect.poll(() => vault.prepare("SELECT 1 FROM block WHERE content = 'Saved'").get()).toBeTruthy();
  // Takes SQLite's write lock at once, without changing anything. Until the COMMIT no other
  // connection can write to the vault.
  vault.exec("BEGIN IMMEDIATE");
  await ada.type(" and kept");
  // Time enough for attempts to save, which cannot succeed while the lock is held.
  await wait(4_000);
  first.process.kill("SIGKILL");
  await first.ended;
  // Nothing was changed, so this merely frees the lock. It has to come before the second start, or
  // the text brought back could not be stored.
  vault.exec("COMMIT");

  const second = startApplication({ userDataFolder: first.userDataFolder });
  const again = new Person(await second.mainPage());
  await again.click("link", "Garden");
  await again.find("textbox", "Document");
  await expect.poll(() => written(again)).toEqual(["Saved and kept"]);
  // Seeing the text is not enough: it also has to arrive in the vault.
  await expect
    .poll(() => vault.prepare("SELECT 1 FROM block WHERE content = 'Saved and kept'").get())
    .toBeTruthy();
});

it.each([false, true])(
  "What was typed when the window was closed is there again, also if the vault was locked: %s",
  { timeout: 120_000 },
  async (isLocked) => {
    const first = startApplication();
    const ada = new Person(await first.mainPage());
    await settleIn(ada);
    const { vaultId } = await createProject(ada, "Garden");
    const vault = new Database(join(first.userDataFolder, "config/vaults", vaultId, `${vaultId}.db`));
    onTestFinished(() => void vault.close());
    await ada.click("link", "Garden");
    await ada.click("textbox", "Document");
    await ada.type("Saved");
    await expect.poll(() => vault.prepare("SELECT 1 FROM block WHERE content = 'Saved'").get()).toBeTruthy();
    if (isLocked) vault.exec("BEGIN IMMEDIATE");
    await ada.type(" and kept");
    // Comes right after the last key, so the text may not have been saved yet when the window
    // begins to close.
    await ada.page.close({ runBeforeUnload: true });
    await first.ended;
    const isSaved = () => vault.prepare("SELECT 1 FROM block WHERE content = 'Saved and kept'").get();
    // With the lock held, the text can get into the vault only after the restart. Without it, the
    // text must be there as soon as the application has ended.
    if (isLocked) vault.exec("COMMIT");
    else expect(isSaved()).toBeTruthy();

    const second = startApplication({ userDataFolder: first.userDataFolder });
    const again = new Person(await second.mainPage());
    // Asked before the project is opened, so the text has to reach the vault without anyone going
    // to the document.
    await expect.poll(isSaved, { timeout: 30_000 }).toBeTruthy();
    await again.click("link", "Garden");
    await again.find("textbox", "Document");
    expect(await written(again)).toEqual(["Saved and kept"]);
  },
);

it("A person takes what is written in a project along as files", { timeout: 120_000 }, async () => {
  const folder = tempFolder();
  const output = join(folder, "output");
  const dialogs = join(folder, "dialogs.json");
  mkdirSync(output);
  // Answers the folder dialog by its title. The answer is a list of paths, here with the one
  // folder.
  writeFileSync(dialogs, JSON.stringify({ "Where should the export go?": [output] }));
  const application = startApplication({ environment: { KESTRUNE_E2E_DIALOGS: dialogs } });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  await createProject(ada, "Garden");
  await ada.click("link", "Garden");
  await ada.click("textbox", "Document");
  await ada.type("# Beds\n- sow\nweed\n\n```\nlet a;\n```\nend");
  await ada.click("button", "New document");
  await ada.type("Plans");
  await ada.press("Enter");
  await expect.poll(() => ada.examine("textbox", "Plans")).toMatchObject({ focused: true });
  await ada.type("Next year");
  // Expects a menu with the item Export to be open already, that of the project or that of a
  // document.
  const exportIt = async (how = "Export") => {
    await ada.click("menuitem", "Export");
    await ada.click("button", "Choose folder");
    await ada.read(output);
    await ada.click("button", how);
  };
  const read = (name: string) => readFileSync(join(output, name), "utf8");

  await ada.click("button", "More for this project");
  await exportIt();
  await ada.read("Exported “Garden”: 2 documents");
  // The file holds the text as the editor made it: "weed" with its dash, no empty line before the
  // code, and a line break at the end.
  expect(read("Garden/Document.md")).toBe("# Beds\n- sow\n- weed\n```\nlet a;\n```\nend\n");
  expect(read("Garden/Plans.md")).toBe("Next year\n");

  await ada.click("button", "More about “Plans”");
  await exportIt();
  await ada.read("Exported “Plans”: 1 document");

  await ada.click("button", "More for this project");
  await ada.click("menuitem", "Pack for an AI program");
  await ada.read("From “Plans” and “Document”");
  await ada.click("button", "Pack");
  await ada.read("“Garden” is packed");

  await ada.click("button", "More for this project");
  await exportIt("Export regularly");
  await ada.find("heading", /^When should “Garden”/);
  await ada.click("button", "Export regularly");
  await ada.read("“Garden” will be exported regularly");
  await ada.click("link", "Settings");
  await ada.click("link", "Schedules");
  await ada.click("button", /^Run Export of “Garden”.* now$/);
  // The run goes on apart from the click that starts it, so the folder is polled until it has its
  // third entry.
  await expect.poll(() => readdirSync(output), { timeout: 20_000 }).toHaveLength(3);
  await ada.read("Last run");

  await ada.click("link", "Garden");
  await ada.click("button", "More for this project");
  await ada.click("menuitem", "Delete");
  await ada.fill("Type “Garden” to go on", "Garden");
  await ada.click("button", "Delete project");
  await ada.click("link", "Settings");
  await ada.click("link", "Schedules");
  // Deleting the project has to take its regular export along.
  await ada.read("Nothing is scheduled");
});

/**
 * Creates the project over the channels instead of through the window. The two ids it returns are
 * what the other project calls here need, so they can be passed on as they are.
 */
async function createProject({ page }: Person, name: string) {
  const active = await ask(page, VaultIpcChannel.GET_ACTIVE_VAULT, {});
  const vaultId = (active as { data: { vault: { id: string } } }).data.vault.id;
  const created = await ask(page, ProjectIpcChannel.CREATE, { vaultId, name });
  const { project } = (created as { data: { project: { _id: number } } }).data;
  return { vaultId, projectId: project._id };
}

/**
 * Each div directly inside the text box is one line, and an empty one gives an empty string.
 */
const written = ({ page }: Person): Promise<string[]> =>
  page.$$eval("[role=textbox] > div", (lines) => lines.map((line) => line.textContent ?? ""));

/**
 * Joins the blocks in the order of the answer, so the result can be compared with the lines on the
 * page. A block without markdown counts with its plain content.
 */
async function stored({ page }: Person, project: object): Promise<string> {
  const answer = await ask(page, ProjectIpcChannel.LIST_DOCUMENT_BLOCKS, project);
  const { blocks } = (answer as { data: { blocks: { markdown: string; content: string }[] } }).data;
  return blocks.map(({ markdown, content }) => markdown || content).join("\n");
}
