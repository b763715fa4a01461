import { expect, it } from "vitest";
import { explainEntry } from "./explain-entry.ts";

it.each([
  ['unsupported extension ".mp3"', "Kestrune can’t import .mp3 files."],
  ['unsupported extension "(none)"', "Its name has no ending that tells what it is."],
  [
    'archive extraction failed: Failed to decode entry "a" in "/inbox/a.zip" (archive may be encrypted or corrupt): ?',
    "It is damaged, or protected by a password.",
  ],
  ["Import launch failed: Import queue full (100 queued).", "Too many others were waiting already."],
])("explains %s", (reason, explanation) => {
  expect(explainEntry({ reason })).toBe(explanation);
});
