/*
 * Deletes user data in several ways and looks at the disk and at the next start for what is left.
 * The files can be judged only after the application has ended, so the tests wait for its end, or
 * kill it, before they look or start it again on the same folder. Where something must have
 * vanished, they mostly make sure first that it was there.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { expect, it, onTestFinished } from "vitest";
import { AgentIpcChannel } from "../shared/channels/agent.ts";
import { SystemIpcChannel } from "../shared/channels/system.ts";
import { CLEAR_DATA_CATEGORIES } from "../shared/user-data/clear-data-categories.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { ask } from "./support/ask.ts";
import { installCodex } from "./support/install-codex.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

/**
 * Goes straight to the main process with all categories, past the settings page and its questions.
 */
const clearEverything = (page: Page) =>
  ask(page, SystemIpcChannel.CLEAR_USER_DATA, { categories: CLEAR_DATA_CATEGORIES });

/**
 * Takes the way a person takes, with the names of the checkboxes as kinds. It returns after the
 * last click, not when the data is gone, so callers still have to wait for the application to end.
 */
async function deleteData(ada: Person, ...kinds: readonly string[]): Promise<void> {
  await ada.click("link", "Settings");
  await ada.click("link", "Your data");
  for (const kind of kinds) await ada.click("checkbox", kind);
  await ada.click("button", "Delete chosen data");
  await ada.fill("Type “delete” to go on", "delete");
  await ada.click("button", "Delete data");
}

it("Clearing everything leaves no data and ends the application", async () => {
  const application = startApplication();
  const answer = await clearEverything(await application.mainPage());
  expect(answer).toMatchObject({ success: true, restartRequired: true });
  // The output is handed over as the message, so a wrong exit code comes with what the application
  // wrote.
  expect(await application.ended, application.output).toBe(0);
  for (const folder of ["config", "browser"]) {
    expect(existsSync(join(application.userDataFolder, folder))).toBe(false);
  }
  // Unlike the two folders above, this one stays, but with nothing in it.
  expect(readdirSync(join(application.userDataFolder, "vaults-data"))).toEqual([]);
});

it("A vault that was taken off the list goes with the others, and the window forgets its name", {
  timeout: 90_000,
}, async () => {
  const first = startApplication();
  const { userDataFolder } = first;
  const ada = new Person(await first.mainPage());
  await settleIn(ada);
  await ada.click("button", "Vault: My Vault");
  await ada.click("menuitem", "New vault");
  await ada.fill("Name", "Letters");
  await ada.click("button", "Create vault");
  await ada.click("button", "Vault: Letters");
  await ada.click("menuitem", "Manage vaults");
  await ada.click("button", "More about Letters");
  await ada.click("menuitem", "Delete");
  // This takes the vault off the list and leaves its files, so from here on deletion can't go by
  // the list alone.
  await ada.click("button", "Remove from list");
  await ada.read("Also on this computer");
  const readWindow = (page: Page) => page.evaluate(() => JSON.stringify(localStorage));
  // Proves that the window knew the name. Without this, its absence after the restart would mean
  // nothing.
  expect(await readWindow(ada.page)).toContain("Letters");

  await deleteData(ada, "Vaults");
  await first.ended;
  for (const folder of ["vaults-data", "config/vaults"]) {
    expect(readdirSync(join(userDataFolder, folder))).toEqual([]);
  }
  const page = await startApplication({ userDataFolder }).mainPage();
  expect(await readWindow(page)).not.toContain("Letters");
});

it("Killed while it clears everything, the application starts anew and deletes the rest", async () => {
  // Made by hand because two runs share it, and the first is killed. Removal is tried again a few
  // times, in case a process still holds a file.
  const userDataFolder = mkdtempSync(join(tmpdir(), "kestrune-cleared-"));
  onTestFinished(() => rmSync(userDataFolder, { recursive: true, maxRetries: 5 }));
  const killed = startApplication({ userDataFolder });
  const page = await killed.mainPage();
  // An empty file as a mark: once it is missing, the browser's folder has been cleared.
  const ofBrowser = join(userDataFolder, "browser/stored");
  writeFileSync(ofBrowser, "");
  const oldVaults = readdirSync(join(userDataFolder, "vaults-data"));
  const manyFiles = join(userDataFolder, "config/temp/many");
  mkdirSync(manyFiles);
  // So many files make the deletion slow enough to be killed halfway. With a few, it might be over
  // before the kill.
  for (let index = 0; index < 20_000; index += 1) writeFileSync(join(manyFiles, String(index)), "");
  const discarded = join(userDataFolder, "discarded");
  // Not awaited, because the application dies before it can be relied on to answer. The empty
  // catch keeps the broken call from failing the run as an unhandled rejection.
  clearEverything(page).catch(() => {});
  // From the first thing in this folder on, the clearing has begun and is not yet done, which is
  // the moment to kill it.
  await until(() => existsSync(discarded) && readdirSync(discarded).length > 0);
  await killed.stop();
  // Shows that the kill came in time. Had the folder gone already, nothing would be left for the
  // next start to finish.
  expect(existsSync(discarded)).toBe(true);

  await startApplication({ userDataFolder }).mainPage();
  expect(existsSync(ofBrowser)).toBe(false);
  const vaults = readdirSync(join(userDataFolder, "vaults-data"));
  // The new start makes one vault of its own. Its folder has another name than the old one, so it
  // is not the old vault that survived.
  expect(vaults).toHaveLength(1);
  expect(vaults).not.toEqual(oldVaults);
  // The window may open before the rest is deleted, so this is waited for.
  await until(() => !existsSync(discarded), 20_000);
});

it("Whoever deletes profile and settings opens nothing that was closed, and is asked again about what was allowed", {
  timeout: 240_000,
}, async () => {
  const home = tempFolder();
  const dialogs = join(home, "dialogs.json");
  // Codex may still be answering.
  writeFileSync(dialogs, JSON.stringify({ "Quit Kestrune?": "Quit" }));
  const environment = { HOME: home, KESTRUNE_E2E_DIALOGS: dialogs };
  // Without a folder the application starts on a fresh one. The spread leaves the key out
  // altogether then, instead of passing it as undefined.
  const start = async (userDataFolder?: string) => {
    const application = startApplication({ environment, ...(userDataFolder && { userDataFolder }) });
    return { application, ada: new Person(await application.mainPage()) };
  };
  // Stops after sending, because what follows differs: the first and the third run meet the
  // question of trust, the second gets its answer at once.
  const askCodex = async (ada: Person) => {
    await ada.click("link", "Ask");
    await ada.read("Goes to OpenAI through Codex");
    await ada.click("textbox", "Message");
    await ada.type("Where is the basil");
    await ada.press("Enter");
  };
  const first = await start();
  const { userDataFolder } = first.application;
  await settleIn(first.ada);
  // This agent is no part of the profile and has to be found again after the profile was deleted.
  const mira = { name: "Mira", model: "openai/gpt-5.5", instructions: "Rhyme.", toolIds: [] };
  await ask(first.ada.page, AgentIpcChannel.CREATE_AGENT, mira);
  await first.ada.click("link", "Settings");
  await first.ada.click("link", "Connections");
  await first.ada.click("switch", "Let AI programs use Kestrune");
  await first.ada.click("button", "Set up Codex");
  await first.ada.fill("Program", installCodex(home));
  await first.ada.press("Enter");
  await first.ada.read("Ready, your subscription pays.");
  await askCodex(first.ada);
  await first.ada.click("checkbox", "I trust Codex on this computer");
  await first.ada.click("button", "Let Codex answer");
  await first.ada.read("I found nothing.");
  // Leaves a search word behind that the window could remember; the second run looks for it.
  await first.ada.page.evaluate(() => {
    window.location.hash = "#/search?q=peas";
  });
  await first.ada.read("Nothing");
  await deleteData(first.ada, "User Profile");
  expect(await first.application.ended, first.application.output).toBe(0);
  // There, browsers note the addresses of searches.
  expect(existsSync(join(userDataFolder, "browser/Default/Favicons"))).toBe(false);

  // Waits for the switch before reading its state. A switch that is not there yet would give
  // undefined, which counts as falsy and would pass for a closed one.
  const expectClosedDoor = async (ada: Person) => {
    await ada.click("link", "Settings");
    await ada.click("link", "Connections");
    await ada.find("switch", "Let AI programs use Kestrune");
    expect((await ada.examine("switch", "Let AI programs use Kestrune"))?.checked).toBeFalsy();
  };
  const second = await start(userDataFolder);
  expect(await second.ada.page.evaluate(() => JSON.stringify(localStorage))).not.toContain("peas");
  await expectClosedDoor(second.ada);
  // Other agents and further fields are allowed; it matters only that this one is still there with
  // what it was given.
  expect(await ask(second.ada.page, AgentIpcChannel.LIST_AGENTS)).toMatchObject({
    data: expect.arrayContaining([expect.objectContaining(mira)]),
  });
  expect(readdirSync(join(userDataFolder, "vaults-data"))).toHaveLength(1);
  // No question of trust comes in between: deleting the profile has left that permission in place.
  await askCodex(second.ada);
  await second.ada.read("I found nothing.");
  await deleteData(second.ada, "Settings and Preferences");
  expect(await second.application.ended, second.application.output).toBe(0);

  const third = await start(userDataFolder);
  await expectClosedDoor(third.ada);
  // With the settings the permission is gone, too, so the same question now leads to the checkbox
  // again.
  await askCodex(third.ada);
  await third.ada.find("checkbox", "I trust Codex on this computer");
});

it("What could not be deleted can be read until the user closes the application", {
  timeout: 120_000,
}, async () => {
  const folder = tempFolder();
  const dialogs = join(tempFolder(), "dialogs.json");
  // Names the folder that the dialog with this title gives back, as the test can't click through a
  // dialog of the system.
  writeFileSync(dialogs, JSON.stringify({ "Select Folder": [folder] }));
  const application = startApplication({ environment: { KESTRUNE_E2E_DIALOGS: dialogs } });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  await ada.click("button", "Vault: My Vault");
  await ada.click("menuitem", "New vault");
  await ada.fill("Name", "Letters");
  await ada.click("button", "Choose folder");
  await ada.read(folder);
  await ada.click("button", "Create vault");
  await ada.find("button", "Vault: Letters");
  // The second vault lies in a folder that the user chose, and the notice about what was left
  // undone has to come up although vaults were chosen as well.
  await deleteData(ada, "Vaults", "Activity Log");
  await ada.find("button", "Close Kestrune");
  await ada.press("Escape");
  // Neither Escape nor the passing of time may take the notice away. That something does not
  // happen can't be waited for, so a fixed time has to do.
  await new Promise((resolve) => setTimeout(resolve, 2_000));
  await ada.see("Delete that vault under Vaults first.");
  await ada.click("button", "Close Kestrune");
  expect(await application.ended, application.output).toBe(0);
  // Although something was left undone, the activity log has to be gone once the application has
  // ended.
  expect(existsSync(join(application.userDataFolder, "config/database/eventstore.db"))).toBe(false);
});
