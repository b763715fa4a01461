/*
 * Checks the sentences made from recorded reasons, the paths that one import takes together, and
 * the joining of many refused files into one row. Where entries are built by hand, they have just
 * the fields that these functions read, hence the casts.
 */
import { expect, it } from "vitest";
import type { InboxEntry } from "../../../../../shared/inbox/inbox-status.ts";
import { explainEntry, joinAlike, listTogether } from "./explain-entry.ts";

// The path is "song.mp3" in every case. The ".txt" reason gets the same answer as ".mp3" because
// the refusal is worked out from the name of the file, not from the extension in the reason.
// ".csv" and "(none)" are caught earlier, as undecided.
it.each([
  ['unsupported extension ".mp3"', "This comes in only with its folder. Drop the folder."],
  ['unsupported extension ".txt"', "This comes in only with its folder. Drop the folder."],
  ['unsupported extension ".csv"', "Its name doesn’t tell what it is. Import it yourself."],
  ['unsupported extension "(none)"', "Its name doesn’t tell what it is. Import it yourself."],
  [
    'archive extraction failed: Failed to decode entry "a" in "/inbox/a.zip" (archive may be encrypted or corrupt): ?',
    "It is damaged, or protected by a password. Download it again, or unpack it yourself.",
  ],
  [
    "No Word documents could be imported. letter.docx: Failed to read DOCX archive: End of central directory not found.",
    "“letter.docx” is damaged, or not what its name says. What another program still opens can be saved there anew, and then imported.",
  ],
  ["Failed to parse shard conversations.json: The file breaks off.", "The file breaks off."],
  ["Import launch failed: Import queue full (100 queued).", "Too many others were waiting already."],
])("explains %s", (reason, explanation) => {
  expect(explainEntry({ reason, path: "/inbox/song.mp3" })).toBe(explanation);
});

it("has the parts of an export imported together", () => {
  const entry = (name: string, reason: string) => ({ path: `/inbox/${name}`, reason }) as InboxEntry;
  const part = "It is one part of an export, which is to be imported together with the others";
  const unknown = "the archive is no export that is known here";
  const entries = [
    entry("projects-000.zip", part),
    entry("light_metadata-000.zip", unknown),
    entry("Program.zip", unknown),
  ];
  // The second file is recognised by its name alone, which counts only because another entry says
  // that it is a part. "Program.zip" has no three digits at its end and so stays by itself.
  const parts = ["/inbox/projects-000.zip", "/inbox/light_metadata-000.zip"];
  expect(listTogether(entries[0]!, entries)).toEqual(parts);
  expect(listTogether(entries[1]!, entries)).toEqual(parts);
  expect(listTogether(entries[2]!, entries)).toEqual(["/inbox/Program.zip"]);
});

it("tells of many files at once for which there is nothing to do", () => {
  const entry = (reason: string) => ({ path: "/inbox/a", status: "unsupported", reason }) as InboxEntry;
  // Four is one more than are still listed singly, so the photos shrink to the first of them. The
  // four parts stay apart although their reasons are the same, since each needs a person.
  const photos = Array.from({ length: 4 }, () => entry('unsupported extension ".jpg"'));
  const parts = Array.from({ length: 4 }, () => entry("It is one part of an export"));
  const song = entry('unsupported extension ".mp3"');
  expect(joinAlike([...photos, song, ...parts])).toEqual([
    { entry: photos[0], hasAlike: true },
    ...[song, ...parts].map((each) => ({ entry: each, hasAlike: false })),
  ]);
});
