import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { expect, it } from "vitest";
import type { Application } from "./support/application.ts";
import { itOnDisplay, startApplication, startOnDisplay } from "./support/start.ts";
import { until } from "./support/until.ts";

async function expectCleanEnd(application: Application): Promise<void> {
  expect(await application.ended, application.output).toBe(0);
  await until(() => !application.isAlive());
  const files = readdirSync(application.userDataFolder, { recursive: true, encoding: "utf8" });
  // The browser's folder is its own business.
  const ofRunningOne = /^(?!browser\/).*(?:-wal|-shm|-journal|\.sock|instance\.json)$/;
  expect(files.filter((file) => ofRunningOne.test(file))).toEqual([]);
}

async function killBrowser(application: Application): Promise<void> {
  const session = await (await application.browser()).target().createCDPSession();
  const { processInfo } = await session.send("SystemInfo.getProcessInfo");
  process.kill(processInfo.find(({ type }) => type === "browser")!.id, "SIGKILL");
}

itOnDisplay("The window's close button ends everything", async () => {
  const { display, application } = await startOnDisplay();
  display.clickCloseButton();
  await expectCleanEnd(application);
});

it.each<[string, (application: Application, page: Page) => unknown]>([
  ["a closed window", (_application, page) => page.close({ runBeforeUnload: true })],
  ["the system's wish", (application) => application.process.kill("SIGTERM")],
  ["the browser's death", killBrowser],
])("After %s nothing is left running or locked", async (_cause, end) => {
  const application = startApplication();
  await end(application, await application.mainPage());
  await expectCleanEnd(application);
});

it("A quit during the start leaves nothing behind either", async () => {
  const application = startApplication();
  await until(() => existsSync(join(application.userDataFolder, "config/database/actors.db")));
  application.process.kill("SIGTERM");
  await expectCleanEnd(application);
});
