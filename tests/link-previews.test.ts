/*
 * Follows the preview of a bookmarked page from the first fetch to its deletion, against a web
 * server that the test runs itself. The server notes every path that it is asked for and looks at
 * a shared site object for each answer. So the test can change the title or close the site between
 * two clicks, and can tell exactly what the application has fetched and when.
 */
import { readFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { beginImport } from "./support/begin-import.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

const HOST = "127.0.0.1";
/**
 * A real picture, because the test later checks that it has been drawn and not just that there is
 * an image element.
 */
const PICTURE = join(import.meta.dirname, "../src/renderer/main_window/assets/apple-touch-icon.png");
/**
 * The picture is given by its path only, so the application has to complete it with the address of
 * the page before it can fetch it.
 */
const writePage = (title: string) => `
  <title>${title}</title>
  <meta name="description" content="With caraway and patience">
  <meta property="og:site_name" content="The Baker">
  <meta property="og:image" content="/loaf.png">`;

async function startBakery() {
  const requests: (string | undefined)[] = [];
  const site = { title: "Rye bread that rises", isClosed: false };
  const server = createServer(({ url }, response) => {
    // Noted before anything is answered, so requests to the closed site are in the list as well.
    requests.push(url);
    if (site.isClosed) response.writeHead(503).end();
    else if (url === "/loaf.png")
      response.writeHead(200, { "content-type": "image/png" }).end(readFileSync(PICTURE));
    else response.writeHead(200, { "content-type": "text/html" }).end(writePage(site.title));
  });
  // Port 0 lets the system choose a free one, so the address can be put together only once the
  // server listens.
  await new Promise<void>((resolve) => server.listen(0, HOST, resolve));
  onTestFinished(() => void server.close());
  return { requests, site, url: `http://${HOST}:${(server.address() as AddressInfo).port}/rye` };
}

it("shows what a bookmark leads to, once somebody asks for it", async () => {
  const { requests, site, url } = await startBakery();
  const home = tempFolder();
  const bread = { type: "url", name: "Rye bread", url, date_added: "13300000000000000" };
  const roots = { bookmark_bar: { children: [bread] }, other: { children: [] } };
  writeFiles(home, { ".config/google-chrome/Default/Bookmarks": JSON.stringify({ version: 1, roots }) });
  // HOME leads the import to the bookmarks file written above instead of to the browser profile of
  // whoever runs the test.
  const application = startApplication({ environment: { HOME: home, KESTRUNE_E2E_WEB_HOST: HOST } });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  await beginImport(ada, "chromium-bookmarks");
  await ada.click("button", "Import");
  await ada.click("button", /^Open “/);
  await ada.click("treeitem", /^Bookmarks bar/);
  await ada.click("treeitem", /^Rye bread/);

  await ada.find("button", /^Fetch a preview from 127/);
  // Importing the bookmark, opening the source and selecting the entry have not sent a single
  // request.
  expect(requests).toEqual([]);
  await ada.click("link", url, "right");
  await ada.click("menuitem", "Preview the page");
  await ada.read(`Fetching a page from ${HOST}`);
  await ada.read("With caraway and patience");
  await ada.press("Escape");
  await until(async () => !(await ada.examine("heading", "Where the link leads")), 5_000);
  // naturalWidth stays 0 for a picture that hasn't loaded or can't be. Without an img element
  // $eval throws, which counts as not drawn yet, so that the caller can go on asking.
  const isDrawn = (place: string) =>
    ada.page
      .$eval(`${place} img`, (image) => (image as HTMLImageElement).naturalWidth > 0)
      .catch(() => false);
  await until(() => isDrawn("article"), 5_000);
  await ada.read("On this computer");
  // The page first and then its picture, once each. Showing the preview must not fetch either of
  // them again.
  expect(requests).toEqual(["/rye", "/loaf.png"]);

  site.title = "Rye bread that rises higher";
  await ada.click("button", "Fetch again");
  await ada.read(site.title);
  site.isClosed = true;
  await ada.click("button", "Fetch again");
  await ada.read("The page could not be read.");
  // A fetch that fails leaves the last preview in place, here the one with the second title.
  await ada.read(site.title);
  await ada.page.evaluate(() => {
    window.location.hash = "#/settings/data";
  });
  await ada.click("switch", "Fetch previews of web pages");
  await ada.page.evaluate(() => history.back());
  await ada.read(site.title);
  await until(() => isDrawn("[role=treeitem]"), 5_000);
  // With the switch off, the saved preview can still be read and its picture is still drawn, but
  // there is no way to fetch it anew.
  expect(await ada.examine("button", "Fetch again")).toBeUndefined();

  // Back to the settings, which the history still holds as the next step.
  await ada.page.evaluate(() => history.forward());
  await ada.read("1 page, with");
  await ada.click("button", "Delete them");
  await ada.click("button", "Delete previews");
  await ada.read("There is nothing to clear.");
  await ada.page.evaluate(() => history.back());
  await ada.find("link", url);
  // Deleting takes away the preview only. The bookmark and its link are still there.
  await until(async () => !(await ada.examine("article", "Preview of the page")), 5_000);
});
