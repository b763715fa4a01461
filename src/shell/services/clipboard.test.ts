/*
 * Sends texts and images to the clipboard of a running browser and reads them back. The server,
 * browser and hidden page start once and are shared, so a test still finds what the one before it
 * copied and must write its own content before it reads.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { BrowserProcess } from "../browser/browser-process.ts";
import { HelperExtension } from "../browser/helper-extension.ts";
import { OriginServer } from "../browser/origin-server.ts";
import { Schemes } from "../browser/schemes.ts";
import { Clipboard } from "./clipboard.ts";
import { EncodedImage } from "./encoded-image.ts";
import { HiddenPage } from "./hidden-page.ts";

vi.setConfig({ testTimeout: 20_000 });

const WEBP = "UklGRhwAAABXRUJQVlA4TA8AAAAvAkAAAAcQ/Y/+ByKi/wEA";

let folder: string;
let server: OriginServer;
let browser: BrowserProcess;
let clipboard: Clipboard;

beforeAll(async () => {
  vi.stubEnv("DISPLAY", "").stubEnv("WAYLAND_DISPLAY", "");
  folder = mkdtempSync(join(tmpdir(), "kestrune-clipboard-"));
  server = new OriginServer({ schemes: new Schemes(), pageFolder: folder });
  await server.listen();
  browser = await BrowserProcess.start({ userDataFolder: folder, origin: server, isPackaged: false });
  clipboard = new Clipboard(new HiddenPage(browser, await HelperExtension.install(browser)), server);
}, 40_000);

afterAll(async () => {
  // When beforeAll fails halfway, these may be unset. The folder is the browser's user data
  // folder, so it goes only after the browser has closed.
  await browser?.close();
  await server?.close();
  rmSync(folder, { recursive: true, force: true });
});

describe("Clipboard", () => {
  it("keeps every character of a text", async () => {
    // biome-ignore lint/suspicious/noTemplateCurlyInString: it must arrive as it stands.
    const text = 'Grüße 💾\r\n\t"${x}" `\\` \u2028 </script>';
    await clipboard.writeText(text);
    expect(await clipboard.readText()).toBe(text);
    expect((await clipboard.readImage()).isEmpty()).toBe(true);
  });

  it("takes texts of any length", async () => {
    // Nine UTF-16 units repeated 200,000 times, plus the mark, make 1,800,001: above
    // LARGE_TEXT_CHARS, so the page fetches the text. The leading mark would vanish if the decoder
    // dropped it.
    const text = `\uFEFF${"Grüße 💾\n".repeat(200_000)}`;
    await clipboard.writeText(text);
    // Comparing first keeps a failure from printing both long texts.
    expect((await clipboard.readText()) === text).toBe(true);
  });

  it("takes images of any format, but not damaged ones", async () => {
    const bytes = Buffer.from(WEBP, "base64");
    await clipboard.writeImage(new EncodedImage(bytes));
    expect((await clipboard.readImage()).size()).toEqual({ width: 3, height: 2 });
    // writeImage never asks for the size, so the refusal comes from decoding in the page.
    await expect(clipboard.writeImage(new EncodedImage(bytes.subarray(0, 26)))).rejects.toThrow("decoded");
  });
});
