/*
 * Checks that a local page shown by the app can't reach the object `kestrune` that the app's own
 * window carries. The same page is opened twice, as a frame inside the main window and as a window
 * of its own, since each gives its scripts other relations: `parent` and `top` in the one,
 * `opener` in the other. The main window is examined first, to show that the search does find the
 * object where it exists.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Frame } from "puppeteer-core";
import { expect, it } from "vitest";
import { toPageAddress } from "../shared/page-address.ts";
import { startApplication } from "./support/start.ts";

/** The windows around a document in which its scripts find a way to the main part. */
function findBridges(document: Frame): Promise<string[]> {
  // Runs inside the given frame, so the four names are resolved from where that page's own scripts
  // stand. Only the names come back, as windows can't be handed out of the page.
  return document.evaluate(() => {
    const reachable = { self, parent, top, opener } as Record<string, Window | null>;
    return Object.keys(reachable).filter((name) => {
      try {
        // `opener` is null in a window that nobody opened, which counts as no way. Reading a
        // property of a window from another origin throws instead.
        return reachable[name]?.kestrune;
      } catch {
        return false; // The browser keeps the two apart.
      }
    });
  });
}

it("An imported page has no way to the main part, in a frame or in a window", async () => {
  const application = startApplication();
  const page = await application.mainPage();
  const file = join(application.userDataFolder, "letter.html");
  writeFileSync(file, "<title>Letter</title><p id=letter>Dear all");
  // Without this, the empty lists below would also pass if the object merely had another name.
  expect(await findBridges(page.mainFrame())).toContain("self");

  await page.evaluate(
    (address) => {
      document.body.append(Object.assign(document.createElement("iframe"), { src: address }));
    },
    toPageAddress(`kestrune://local/${file}`),
  );
  // Compares a part of the address, so that it also fits the second one, which ends in `?popup`.
  const isLetter = (place: { url(): string }) => place.url().includes("letter.html");
  const frame = await page.waitForFrame(isLetter);
  await frame.waitForSelector("#letter");
  expect(await findBridges(frame)).toEqual([]);

  // `void` drops the window that `open` returns, as the result of `evaluate` has to be
  // serialisable.
  await page.evaluate((address) => void window.open(address), `kestrune://local/${file}?popup`);
  const browser = await application.browser();
  const target = await browser.waitForTarget((each) => each.type() === "page" && isLetter(each));
  const letter = (await target.page())!;
  await letter.waitForSelector("#letter");
  expect(await findBridges(letter.mainFrame())).toEqual([]);
});
