import { expect, it } from "vitest";
import { explainEntry } from "./explain-entry.ts";

it.each([
  ['unsupported extension ".mp3"', "Kestrune can’t import .mp3 files."],
  ['unsupported extension ".csv"', "Its name doesn’t tell what it is. Import it yourself."],
  ['unsupported extension "(none)"', "Its name has no ending that tells what it is."],
  [
    'archive extraction failed: Failed to decode entry "a" in "/inbox/a.zip" (archive may be encrypted or corrupt): ?',
    "It is damaged, or protected by a password.",
  ],
  [
    "No Word documents could be imported. letter.docx: Failed to read DOCX archive: End of central directory not found.",
    "“letter.docx” is damaged, or not what its name says. What another program still opens can be saved there anew, and then imported.",
  ],
  ["Failed to parse shard conversations.json: The file breaks off.", "The file breaks off."],
  ["Import launch failed: Import queue full (100 queued).", "Too many others were waiting already."],
])("explains %s", (reason, explanation) => {
  expect(explainEntry({ reason })).toBe(explanation);
});
