import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { expect, it, onTestFinished } from "vitest";
import { SystemIpcChannel } from "../shared/channels/system.ts";
import { CLEAR_DATA_CATEGORIES } from "../shared/user-data/clear-data-categories.ts";
import { ask } from "./support/ask.ts";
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
