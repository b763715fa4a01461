import { setTimeout } from "node:timers/promises";
import type { Browser } from "puppeteer-core";
import { expect, onTestFinished } from "vitest";
import type { ModelReply } from "../src/main/services/agent/testing/model-reply.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { itOnDisplay, startOnDisplay } from "./support/start.ts";
import { until } from "./support/until.ts";

/** The window's page tells the main part that it has lost the focus. */
const FOCUS_NOTED_MS = 2_000;
/** Longer than a question that has just come ignores clicks. */
const SETTLED_MS = 700;
const PATIENCE_MS = 15_000;

const FACT = { category: "preference", content: "Ada takes the early ferry", confidence: 1 };

/** What the helper extension of the shell can do, as far as it is used here. */
declare const chrome: {
  readonly notifications: {
    getAll(): Promise<Readonly<Record<string, true>>>;
    readonly onClicked: { dispatch(id: string): void };
  };
};

itOnDisplay(
  "The system tells of a question while another program is in front, and a click leads there",
  { timeout: 120_000 },
  async () => {
    const question = Promise.withResolvers<ModelReply>();
    const replies = [question.promise, { text: "I’ll remember it." }];
    const services = await ModelServices.start(() => replies.shift() ?? { text: "Ferries" });
    onTestFinished(() => services.close());
    const { display, application, page } = await startOnDisplay({ environment: services.environment });
    const ada = new Person(page);
    await settleIn(ada);
    await ada.click("link", "Ask");
    await ada.read("Stays on this computer");
    await ada.type("I take the early ferry");
    await ada.press("Enter");
    await until(() => services.requests.some(({ path }) => path.endsWith("completions")), PATIENCE_MS);
    await ada.click("link", "Home");
    await display.waitUntilActiveWindowRests();
    display.minimizeActiveWindow();
    await display.waitForActiveWindow();
    await setTimeout(FOCUS_NOTED_MS);
    question.resolve({ calls: [{ name: "memory_remember", input: FACT }] });

    const browser = await application.browser();
    await until(() => clickNotification(browser), PATIENCE_MS);
    await ada.find("log", "Conversation");
    await ada.read(FACT.content);
    await until(() => page.evaluate(() => document.hasFocus()));
    await setTimeout(SETTLED_MS);
    await ada.click("button", "Allow");
    await ada.read("I’ll remember it.");
    await expect.poll(() => ada.examine("textbox", "Message")).toMatchObject({ focused: true });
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
