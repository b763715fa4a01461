import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import type { Browser } from "puppeteer-core";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { itOnDisplay, startOnDisplay } from "./support/start.ts";
import { until } from "./support/until.ts";

/** The window's page tells the main part that it has lost the focus. */
const FOCUS_NOTED_MS = 2_000;

/** What the helper extension of the shell can do, as far as it is used here. */
declare const chrome: {
  readonly notifications: {
    getAll(): Promise<Readonly<Record<string, true>>>;
    readonly onClicked: { dispatch(id: string): void };
  };
};

itOnDisplay(
  "The system tells of a question while another program is in front, and a click leads there",
  {
    timeout: 120_000,
  },
  async () => {
    const entry = join(import.meta.dirname, "support/asking-agents.ts");
    const { display, application, page } = await startOnDisplay({ entry });
    const ada = new Person(page);
    await settleIn(ada);
    display.minimizeActiveWindow();
    await display.waitForActiveWindow();
    await setTimeout(FOCUS_NOTED_MS);
    application.process.kill("SIGUSR2");

    const browser = await application.browser();
    await until(() => clickNotification(browser), 15_000);
    await ada.read("Send letter");
    await until(() => page.evaluate(() => document.hasFocus()));
  },
);

async function clickNotification(browser: Browser): Promise<boolean> {
  const helper = await browser.waitForTarget((target) => target.type() === "service_worker");
  return (await helper.worker())!.evaluate(async () => {
    const [id] = Object.keys(await chrome.notifications.getAll());
    if (id) chrome.notifications.onClicked.dispatch(id);
    return id !== undefined;
  });
}
