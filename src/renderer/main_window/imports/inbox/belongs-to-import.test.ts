import { expect, it } from "vitest";
import { belongsToImport } from "./belongs-to-import.ts";

const file = (path: string) => ({ path, name: "", size: 0 });

it.each([
  ["/inbox/a.zip", "claude", { type: "files", files: [file("/inbox/b.zip"), file("/inbox/a.zip")] }, true],
  ["/inbox/Club.zip", "mbox", { type: "file", ...file("/inbox/Club.zip/Old.mbox") }, true],
  ["/inbox/Club", "mbox", { type: "file", ...file("/inbox/Club.zip") }, false],
  ["/inbox/result.json", "telegram", { type: "directory", path: "/inbox" }, true],
  ["/inbox/bank.csv", "telegram", { type: "directory", path: "/inbox" }, false],
  ["/inbox/old/result.json", "telegram", { type: "directory", path: "/inbox" }, false],
] as const)("knows whether %s is among what an import of %s takes", (path, kind, source, expected) => {
  expect(belongsToImport(path, kind, source)).toBe(expected);
});
