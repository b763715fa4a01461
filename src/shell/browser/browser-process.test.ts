import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from "vitest";
import { toPageAddress } from "../../../shared/page-address.ts";
import { BrowserProcess } from "./browser-process.ts";
import { HelperExtension } from "./helper-extension.ts";
import { OriginServer } from "./origin-server.ts";
import { Schemes } from "./schemes.ts";

const PIXEL =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
const START_TIMEOUT_MS = 40_000;
vi.setConfig({ testTimeout: 20_000 });

let folder: string;
let server: OriginServer;
let browser: BrowserProcess;
let helper: HelperExtension;

beforeAll(async () => {
  vi.stubEnv("DISPLAY", "").stubEnv("WAYLAND_DISPLAY", "");
  folder = mkdtempSync(join(tmpdir(), "kestrune-browser-"));
  mkdirSync(join(folder, "pages"));
  mkdirSync(join(folder, "vault"));
  mkdirSync(join(folder, "data/browser"), { recursive: true });
  // As after a crash on another host: without care the browser waits for that one.
  symlinkSync("elsewhere-1", join(folder, "data/browser/SingletonLock"));
  writeFileSync(join(folder, "pages/index.html"), "<!doctype html><iframe></iframe>");
  writeFileSync(join(folder, "vault/a photo.png"), Buffer.from(PIXEL, "base64"));
  writeFileSync(
    join(folder, "vault/letter.html"),
    `<img src="a photo.png" onload="report('shown')" onerror="report('missing')">
     <script>
       function report(image) {
         let storage = "open";
         try { localStorage.length } catch { storage = "closed" }
         parent.postMessage([image, storage, origin], "*");
       }
     </script>`,
  );
  const schemes = new Schemes();
  schemes.handle("kestrune", ({ url }) => ({
    status: 200,
    body: { path: decodeURIComponent(url.slice("kestrune://local/".length)) },
  }));
  server = new OriginServer({ schemes, pageFolder: join(folder, "pages") });
  await server.listen();
  browser = await BrowserProcess.start({
    userDataFolder: join(folder, "data"),
    origin: server,
    isPackaged: false,
  });
  helper = await HelperExtension.install(browser);
}, START_TIMEOUT_MS);

afterAll(async () => {
  await browser?.close();
  await server?.close();
  rmSync(folder, { recursive: true, force: true });
});

async function openPage(): Promise<Page> {
  const blank = `about:blank#${Math.random()}`;
  await helper.call((chrome, url) => chrome.windows.create({ type: "popup", url }), blank);
  const target = await browser.browser.waitForTarget((each) => each.url() === blank);
  const page = await target.page();
  await page!.goto(toPageAddress(`kestrune://local/${join(folder, "pages/index.html")}`));
  return page!;
}

describe("the browser that shows our windows", () => {
  it("gives an imported document its images, but neither our origin nor our storage", async () => {
    const page = await openPage();
    const report = await page.evaluate(
      (letter) => {
        const said = new Promise((resolve) => {
          addEventListener("message", ({ data }) => resolve(data), { once: true });
        });
        document.querySelector("iframe")!.src = letter;
        return said;
      },
      toPageAddress(`kestrune://local/${join(folder, "vault/letter.html")}`),
    );
    expect(report).toEqual(["shown", "closed", "null"]);
    await page.close();
  });

  it("lets its pages in again when the clock is set right and leaps past the end of their cookie", async () => {
    const page = await openPage();
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 2 * 365 * 24 * 3600 * 1000 });
    onTestFinished(() => void vi.useRealTimers());
    await browser.session.send("Storage.clearCookies");
    const ask = () => Promise.all([1, 2].map(async () => (await fetch(location.href)).status));
    expect(await page.evaluate(ask)).toEqual([200, 200]);
    await page.close();
  });

  it("tells the helper's subscribers about windows, and passes on its errors", async () => {
    const created: number[] = [];
    const unsubscribe = helper.on("windows.onCreated", (window) => created.push(window.id));
    const { id } = await helper.call((chrome) =>
      chrome.windows.create({ type: "popup", url: "about:blank" }),
    );
    await vi.waitFor(() => expect(created).toEqual([id]));
    unsubscribe();
    await helper.call((chrome, windowId) => chrome.windows.remove(windowId), id);
    await expect(helper.call((chrome, windowId) => chrome.windows.get(windowId), id)).rejects.toThrow(
      `${id}`,
    );
  });

  it("replaces the helper when the system ends it", async () => {
    const unanswered = helper.call(() => new Promise(() => {}));
    const { processInfo } = await browser.session.send("SystemInfo.getProcessInfo");
    for (const { type, id } of processInfo) if (type === "renderer") process.kill(id, "SIGKILL");
    await expect(unanswered).rejects.toThrow();
    const displays = await helper.call((chrome) => chrome.system.display.getInfo());
    expect(displays).toHaveLength(1);
  });

  it(
    "reports its loss, but not its proper end",
    async () => {
      const lost = Promise.withResolvers<void>();
      browser.onLost(lost.resolve);
      await browser.session.send("Browser.crash").catch(() => {});
      await lost.promise;

      browser = await BrowserProcess.start({
        userDataFolder: join(folder, "data"),
        origin: server,
        isPackaged: false,
      });
      await HelperExtension.install(browser);
      const reports: string[] = [];
      browser.onLost(() => reports.push("lost"));
      await browser.close();
      expect(reports).toEqual([]);
    },
    START_TIMEOUT_MS,
  );
});
