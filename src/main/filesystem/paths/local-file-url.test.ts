/*
 * Checks that a physical path survives being turned into a window address and back, also by way of
 * the page address, and which schemes are accepted.
 */
import { expect, it } from "vitest";
import { fromPageAddress, toPageAddress } from "../../../../shared/page-address.ts";
import { buildLocalFileUrl, checkUrlScheme, parseLocalFileUrl } from "./local-file-url.ts";

// The paths hold characters that mean something in an address. Each "%" is itself encoded, so
// "%2e" comes back as that text and not as a dot.
it.each([
  "/home/me/C# notes/a#b?.png",
  "/home/me/100%25 %2e%2e.png",
  "/home/me/ Привет 写真 💾 .png",
  "/home/me/back\\slash\nbreak.txt",
  "C:/Users/me/a.png",
  "//server/share/a.png",
])("%j comes back from its window address, through the page too", (path) => {
  const address = buildLocalFileUrl("kestrune", path);
  // The added query and fragment are dropped, while a "#" or "?" of the path itself was encoded
  // and stays.
  expect(parseLocalFileUrl(`${address}?t=1#/route?a`)).toBe(path);
  expect(parseLocalFileUrl(fromPageAddress(new URL(toPageAddress(address)).href))).toBe(path);
});

it("window addresses hold plain paths as they are", () => {
  expect(buildLocalFileUrl("kestrune", "/home/me/a.png")).toBe("kestrune://local//home/me/a.png");
  // Backslashes turn into slashes only in Windows paths; above, the one in a path starting with
  // "/" is kept.
  expect(buildLocalFileUrl("kestrune", "C:\\Users\\a.png")).toBe("kestrune://local/C:/Users/a.png");
});

it("schemes are letters, digits and hyphens", () => {
  checkUrlScheme("my-app2");
  expect(() => checkUrlScheme("my_app")).toThrow(
    "Invalid protocol format: 'my_app'. Must be alphanumeric with hyphens only.",
  );
  expect(() => checkUrlScheme("a".repeat(51))).toThrow(
    "Invalid protocol length: 51. Must be 1-50 characters.",
  );
  expect(() => checkUrlScheme("")).toThrow("Invalid protocol length: 0.");
});
