import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { expect, it, onTestFinished } from "vitest";
import { SystemIpcChannel } from "../shared/channels/system.ts";
import { CLEAR_DATA_CATEGORIES } from "../shared/user-data/clear-data-categories.ts";
import { ask } from "./support/ask.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

const clearEverything = (page: Page) =>
  ask(page, SystemIpcChannel.CLEAR_USER_DATA, { categories: CLEAR_DATA_CATEGORIES });

it("Clearing everything leaves no data and ends the application", async () => {
  const application = startApplication();
  const answer = await clearEverything(await application.mainPage());
  expect(answer).toMatchObject({ success: true, restartRequired: true });
  expect(await application.ended, application.output).toBe(0);
  for (const folder of ["config", "browser"]) {
    expect(existsSync(join(application.userDataFolder, folder))).toBe(false);
  }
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
  await ada.click("button", "Remove from list");
  await ada.read("Also on this computer");
  const readWindow = (page: Page) => page.evaluate(() => JSON.stringify(localStorage));
  expect(await readWindow(ada.page)).toContain("Letters");

  await ada.click("link", "Settings");
  await ada.click("link", "Your data");
  await ada.click("checkbox", "Vaults");
  await ada.click("button", "Delete chosen data");
  await ada.fill("Type “delete” to go on", "delete");
  await ada.click("button", "Delete data");
  await first.ended;
  for (const folder of ["vaults-data", "config/vaults"]) {
    expect(readdirSync(join(userDataFolder, folder))).toEqual([]);
  }
  const page = await startApplication({ userDataFolder }).mainPage();
  expect(await readWindow(page)).not.toContain("Letters");
});

it("Killed while it clears everything, the application starts anew and deletes the rest", async () => {
  const userDataFolder = mkdtempSync(join(tmpdir(), "kestrune-cleared-"));
  onTestFinished(() => rmSync(userDataFolder, { recursive: true, maxRetries: 5 }));
  const killed = startApplication({ userDataFolder });
  const page = await killed.mainPage();
  const ofBrowser = join(userDataFolder, "browser/stored");
  writeFileSync(ofBrowser, "");
  const oldVaults = readdirSync(join(userDataFolder, "vaults-data"));
  const manyFiles = join(userDataFolder, "config/temp/many");
  mkdirSync(manyFiles);
  for (let index = 0; index < 20_000; index += 1) writeFileSync(join(manyFiles, String(index)), "");
  const discarded = join(userDataFolder, "discarded");
  clearEverything(page).catch(() => {});
  await until(() => existsSync(discarded) && readdirSync(discarded).length > 0);
  await killed.stop();
  expect(existsSync(discarded)).toBe(true);

  await startApplication({ userDataFolder }).mainPage();
  expect(existsSync(ofBrowser)).toBe(false);
  const vaults = readdirSync(join(userDataFolder, "vaults-data"));
  expect(vaults).toHaveLength(1);
  expect(vaults).not.toEqual(oldVaults);
  await until(() => !existsSync(discarded), 20_000);
});
