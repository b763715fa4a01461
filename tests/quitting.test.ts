/*
 * Ends a running application in several ways and checks that it exits with code 0 and leaves no
 * process, lock or journal file of its own behind. The tests start it, bring about the end and
 * hand over to expectCleanEnd. The import test checks the exit code itself, because by then a
 * second application is using the same user-data folder.
 */
import { existsSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { expect, it } from "vitest";
import { V2TestIpcChannel } from "../shared/channels/import.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import type { Application } from "./support/application.ts";
import { ask } from "./support/ask.ts";
import { itOnDisplay, startApplication, startOnDisplay } from "./support/start.ts";
import { startLongImport } from "./support/start-long-import.ts";
import { until } from "./support/until.ts";
import { untilStage } from "./support/until-stage.ts";

async function expectCleanEnd(application: Application): Promise<void> {
  expect(await application.ended, application.output).toBe(0);
  // The folder is listed after the process has gone, since a file it was still about to remove
  // would count as left over.
  await until(() => !application.isAlive());
  const files = readdirSync(application.userDataFolder, { recursive: true, encoding: "utf8" });
  // The browser's folder is its own business.
  const ofRunningOne = /^(?!browser\/).*(?:-wal|-shm|-journal|\.sock|instance\.json)$/;
  // A path like config/database/actors.db-wal is a fault here, while the same ending under
  // browser/ is let through by the lookahead.
  expect(files.filter((file) => ofRunningOne.test(file))).toEqual([]);
}

async function killBrowser(application: Application): Promise<void> {
  const session = await (await application.browser()).target().createCDPSession();
  const { processInfo } = await session.send("SystemInfo.getProcessInfo");
  // SIGKILL gives the browser no chance to close in order, so the application has to notice the
  // death by itself. The other processes in the list are helpers, such as renderers.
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
  // The page is not awaited here: the signal comes as soon as this database file exists, in the
  // middle of the start.
  await until(() => existsSync(join(application.userDataFolder, "config/database/actors.db")));
  application.process.kill("SIGTERM");
  await expectCleanEnd(application);
});

it("A closed window cuts off an import only if the user agrees, and a start right after that opens its link", {
  timeout: 120_000,
}, async () => {
  const dialogs = join(tempFolder(), "dialogs.json");
  const environment = { KESTRUNE_E2E_DIALOGS: dialogs };
  const first = startApplication({ environment });
  const page = await first.mainPage();
  const closeDuringImport = async (answer: string) => {
    writeFileSync(dialogs, JSON.stringify({ "Quit Kestrune?": answer }));
    // Watching begins before the import does, so that the stage can't pass unseen.
    const isWriting = untilStage(page, "persistence");
    const importId = await startLongImport(page);
    await isWriting;
    await page.close({ runBeforeUnload: true });
    return importId;
  };
  const importId = await closeDuringImport("Keep running");
  const getStatus = () => ask(page, V2TestIpcChannel.GET_STATUS, { importId });
  // The page still answers, and the wait lasts until the import has no status any more, so the
  // next import doesn't overlap with it.
  await expect.poll(getStatus, { timeout: 60_000 }).toMatchObject({ data: null });

  await closeDuringImport("Quit");
  await until(() => page.isClosed());
  const { userDataFolder } = first;
  // This start does not wait for the first application's end, so both may want the same folder for
  // a moment.
  const second = startApplication({ userDataFolder, environment, arguments: ["kestrune://app/imports"] });
  expect(await first.ended, first.output).toBe(0);
  const nextPage = await second.mainPage();
  await until(() => nextPage.evaluate(() => window.location.hash.startsWith("#/imports")));
});
