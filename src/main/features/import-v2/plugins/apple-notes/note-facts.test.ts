import { expect, it } from "vitest";
import { AppleNotesVariantDetector } from "./apple-notes-variant-detector.ts";
import { generateContentBlockSourceUid, hashLineContent } from "./content-line-uid.ts";

it.each([
  ["note-with-media", [true, true, true]],
  ["note-locked", [true, false, true]],
  ["note-with-formatting", [true, false]],
  ["note-plain", [false, false]],
] as const)("detects %s", (variant, [hasFormatting, hasMedia, isLocked]) => {
  expect(AppleNotesVariantDetector.detect("Text", hasFormatting, hasMedia, isLocked)).toBe(variant);
});

it("names a line by its text", () => {
  expect(generateContentBlockSourceUid("note-7", hashLineContent(""), 3)).toBe("note-7-e3b0c44298fc-3");
});
