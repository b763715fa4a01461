/*
 * Runs `matchesPattern` on pairs of rule and path, passing the path's last segment as the name:
 * "disk.iso" for "old/disk.iso".
 */
import { expect, it } from "vitest";
import { matchesPattern } from "./matches-pattern.ts";

it.each([
  ["drafts", "letters/drafts", true],
  ["/drafts", "drafts", true],
  ["/drafts", "letters/drafts", false],
  ["/letters/a*b.mbox", "letters/a*b.mbox", true],
  ["letters/drafts", "letters/drafts", true],
  ["*.iso", "old/disk.iso", true],
])("leaves out by %s the entry %s: %s", (pattern, path, isOut) => {
  expect(matchesPattern(pattern, path, path.split("/").at(-1)!)).toBe(isOut);
});
