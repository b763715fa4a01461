/*
 * Starts the application with and without a display, and checks that the page and the main part
 * reach each other in both directions and that the size of the window outlasts a restart. The
 * exchange is tested by switching debug mode: a request goes out, and the event that follows has
 * to come back.
 */
import type { Page } from "puppeteer-core";
import { expect, it } from "vitest";
import { LOGGING_CHANNELS } from "../shared/channels/logging.ts";
import { ask } from "./support/ask.ts";
import { itOnDisplay, startApplication, startOnDisplay } from "./support/start.ts";

/** Switches debug mode and answers the event that the main part publishes then. */
function switchDebugMode(page: Page, enabled: boolean): Promise<unknown> {
  return page.evaluate(
    async ({ SET_DEBUG_MODE, DEBUG_MODE_CHANGED }, on) => {
      // Listening starts before the request is sent, as the event could otherwise pass before
      // anybody waits for it.
      const event = new Promise((resolve) => window.kestrune.on(DEBUG_MODE_CHANGED, resolve));
      await window.kestrune.request(SET_DEBUG_MODE, { enabled: on });
      return event;
    },
    LOGGING_CHANNELS,
    enabled,
  );
}

async function expectWorkingPage(page: Page): Promise<void> {
  expect(await ask(page, LOGGING_CHANNELS.GET_CONFIG)).toMatchObject({
    type: LOGGING_CHANNELS.GET_CONFIG,
    success: true,
    data: { debugMode: false, context: "production" },
  });
  expect(await switchDebugMode(page, true)).toMatchObject({ data: { enabled: true } });
  // A reload drops the page's listeners. The second switch shows that the new page is connected
  // again, and it also leaves debug mode off.
  await page.reload();
  expect(await switchDebugMode(page, false)).toMatchObject({ data: { enabled: false } });
}

itOnDisplay("The window opens in front, and its page works with the main part", async () => {
  const { page } = await startOnDisplay();
  await expectWorkingPage(page);
});

it("Without a display too, everything starts without an error, and the page works with the main part", async () => {
  const application = startApplication();
  await expectWorkingPage(await application.mainPage());
  expect(application.readErrors()).toBe("");
});

itOnDisplay("A window that was closed maximised returns to its earlier size after a restart", async () => {
  const { display, application, page } = await startOnDisplay();
  const readWidth = (each: Page) => each.evaluate(() => window.outerWidth);
  const width = await readWidth(page);
  display.doubleClickTitleBar();
  // Maximising takes a moment, so the width is asked for until it has grown.
  await expect.poll(() => readWidth(page)).toBeGreaterThan(width);
  await display.waitUntilActiveWindowRests();
  // The window is minimised on top of that, so the application ends while it is out of sight and
  // must still remember that it was maximised.
  display.minimizeActiveWindow();
  await display.waitForActiveWindow(undefined);
  application.process.kill("SIGTERM");
  await application.ended;

  const again = await startOnDisplay({ userDataFolder: application.userDataFolder });
  expect(await readWidth(again.page)).toBeGreaterThan(width);
  // A second double click undoes the maximising. The exact earlier width shows that it was kept
  // beside the maximised state.
  again.display.doubleClickTitleBar();
  await expect.poll(() => readWidth(again.page)).toBe(width);
});
