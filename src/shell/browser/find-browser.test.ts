/*
 * Runs the search with made-up environments, platforms and file checks, so that the results do not
 * depend on the machine or its browsers.
 */
import { describe, expect, it } from "vitest";
import { findBrowser } from "./find-browser.ts";

describe("findBrowser", () => {
  // The last value of a row is the one path that exists. The empty PATH shows that Linux's fixed
  // folders are searched as well.
  it.each([
    ["linux", { PATH: "/opt/bin:/usr/bin" }, "/opt/bin/google-chrome"],
    ["linux", { PATH: "" }, "/snap/bin/chromium"],
    ["darwin", { HOME: "/Users/me" }, "/Users/me/Applications/Chromium.app/Contents/MacOS/Chromium"],
    [
      "win32",
      { ProgramFiles: "C:\\Program Files", LOCALAPPDATA: "C:\\Users\\me\\AppData\\Local" },
      "C:\\Users\\me\\AppData\\Local\\Google\\Chrome\\Application\\chrome.exe",
    ],
  ] as const)("looks in the usual places of %s", (platform, environment, installed) => {
    expect(findBrowser(environment, platform, (path) => path === installed)).toBe(installed);
  });

  it("prefers the browser that the user named", () => {
    const environment = { KESTRUNE_BROWSER: "/mine/browser", PATH: "/usr/bin" };
    // Every path exists here, so /usr/bin/chromium would be found if the name did not come first.
    expect(findBrowser(environment, "linux", () => true)).toBe("/mine/browser");
  });

  it("says what to do when there is none", () => {
    expect(() => findBrowser({}, "linux", () => false)).toThrow(
      expect.objectContaining({
        code: "browser-not-found",
        message: expect.stringContaining("Install Chromium"),
      }),
    );
    // Every other path exists: a wrong name has to fail, not give way to another browser.
    expect(() => findBrowser({ KESTRUNE_BROWSER: "/gone" }, "linux", (path) => path !== "/gone")).toThrow(
      'KESTRUNE_BROWSER names "/gone"',
    );
  });
});
