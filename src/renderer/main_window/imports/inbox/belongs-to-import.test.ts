/*
 * Checks that a path belongs to an import if it is among its files, contains its source, or is the
 * main file directly in its source folder.
 */
import { expect, it } from "vitest";
import { belongsToImport } from "./belongs-to-import.ts";

// "/inbox/Club" begins like "/inbox/Club.zip" but isn't followed by a separator, so it doesn't
// count.
it.each([
  ["/inbox/a.zip", "claude", { files: ["/inbox/b.zip", "/inbox/a.zip"] }, true],
  ["/inbox/Club.zip", "mbox", { source: "/inbox/Club.zip/Old.mbox" }, true],
  ["/inbox/Club", "mbox", { source: "/inbox/Club.zip" }, false],
  ["/inbox/result.json", "telegram", { source: "/inbox" }, true],
  ["/inbox/bank.csv", "telegram", { source: "/inbox" }, false],
  ["/inbox/old/result.json", "telegram", { source: "/inbox" }, false],
])("knows whether %s is among what an import of %s takes", (path, datasourceName, reading, expected) => {
  expect(belongsToImport(path, { datasourceName, ...reading })).toBe(expected);
});
