import { expect, it } from "vitest";
import { isSamePlace } from "./is-same-place.ts";
import { IMESSAGE } from "./sources/imessage.ts";
import { MARKDOWN } from "./sources/markdown.ts";

const FOLDER = "/Users/ann/Library/Messages";

it.each([
  [FOLDER, FOLDER, true],
  [`${FOLDER}/chat.db`, FOLDER, true],
  ["C:\\Backup\\iPhone", "C:\\Backup\\iPhone\\Manifest.db", true],
  [`${FOLDER}/chat.db`, "/Users/bo/Library/Messages", false],
  [`${FOLDER}/Attachments`, FOLDER, false],
  [null, FOLDER, false],
])("knows whether Messages at %s are those at %s: %s", (sourceUri, path, expected) => {
  expect(isSamePlace(sourceUri, path, IMESSAGE.importer)).toBe(expected);
});

it("tells a document from its folder", () => {
  expect(isSamePlace("/notes/a.md", "/notes", MARKDOWN.importer)).toBe(false);
});
