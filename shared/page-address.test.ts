/*
 * Checks that addresses survive the way into page form, through the URL parser and back.
 * `throughBrowser` takes all these steps but loses the fragment, so the cases about routes and
 * relative links call the two functions themselves. Foreign addresses must pass both unchanged.
 */
import { describe, expect, it } from "vitest";
import { fromPageAddress, toPageAddress } from "./page-address.ts";

/** What reaches the server: the browser parses the address and drops the fragment. */
function throughBrowser(address: string): string {
  const url = new URL(toPageAddress(address));
  url.hash = "";
  return fromPageAddress(url.href);
}

describe("page addresses", () => {
  it.each([
    "/vault/C%23 notes.png",
    "/vault/100%25 sure%3F.png",
    "/vault/Ünïcode 写真 💾.png",
    "/vault/back\\slash and\nbreak.txt",
    "/vault/ends with blank ",
  ])("keep the file name of %j", (path) => {
    const [, kept] = throughBrowser(`kestrune://local/${path}`).split("kestrune://local/");
    // Both sides are decoded, because the parser may escape characters such as blanks; only the
    // name itself must stay the same.
    expect(decodeURIComponent(kept!)).toBe(decodeURIComponent(path));
  });

  it("keep queries and routes", () => {
    const address = "kestrune://local//app/main_window/index.html?a=1#/vault/7";
    expect(fromPageAddress(new URL(toPageAddress(address)).href)).toBe(address);
  });

  it("let pages on Windows find the files beside them", () => {
    const page = toPageAddress("kestrune://local/C:\\app\\main_window\\index.html");
    // The path comes back with slashes, though the page's own had backslashes.
    expect(fromPageAddress(new URL("./assets/a.js", page).href)).toBe(
      "kestrune://local/C:/app/main_window/assets/a.js",
    );
  });

  it("leave foreign addresses alone", () => {
    // The first has both words in its path, which must not be enough for a match.
    for (const address of ["https://example.org/kestrune/local/a", "data:text/html,x", "about:blank"]) {
      expect(toPageAddress(address)).toBe(address);
      expect(fromPageAddress(address)).toBe(address);
    }
  });
});
