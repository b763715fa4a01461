import type { Page } from "puppeteer-core";

/** The main part's answer to a request of this page. */
export function ask(page: Page, channel: string, payload?: unknown): Promise<unknown> {
  return page.evaluate((...request) => window.kestrune.request(...request), channel, payload);
}
