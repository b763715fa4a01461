import type { Page } from "puppeteer-core";
import { it, onTestFinished } from "vitest";
import { Application, type ApplicationOptions } from "./application.ts";
import { Display } from "./display.ts";

export const MAIN_WINDOW_TITLE = "Main window";

/** A test that needs a display; it is left out where there can't be one. */
export const itOnDisplay = it.skipIf(!Display.isInstalled);

/** For the running test: the application ends with it at the latest. */
export function startApplication(options?: ApplicationOptions): Application {
  const application = new Application(options);
  onTestFinished(() => application.stop());
  return application;
}

/** For the running test: the application with its main window in front, on a display of its own. */
export async function startOnDisplay(
  options?: ApplicationOptions,
): Promise<{ display: Display; application: Application; page: Page }> {
  const display = await Display.start();
  onTestFinished(() => display.stop());
  const application = startApplication({ ...options, display: display.name });
  const page = await application.mainPage();
  // The splash window, which may still be vanishing, has the same title.
  await page.evaluate((title) => {
    document.title = title;
  }, MAIN_WINDOW_TITLE);
  await display.waitForActiveWindow(MAIN_WINDOW_TITLE);
  await display.waitUntilActiveWindowRests();
  return { display, application, page };
}
