import { expect, it } from "vitest";
import { describeEnd, describeOutcome, explainMishap } from "./describe-end.ts";
import type { ImportRun } from "./import-run.ts";

const run = (fields: Partial<ImportRun>): ImportRun => ({
  importId: "i",
  vaultId: "v",
  operation: "import",
  state: "completed",
  startedAt: 0,
  heardAt: 0,
  datastoreName: "Letters",
  datasourceName: "mbox",
  ...fields,
});

const NOTHING = { added: 0, changed: 0, removed: 0 };

it.each([
  [{ outcome: { entries: { ...NOTHING, added: 2000 }, durationMs: 9e3 } }, "Added 2,000 messages in 9 s"],
  [{ outcome: { entries: { ...NOTHING, added: 30 }, files: 3 } }, "Added 30 messages and 3 files"],
  [
    { datasourceName: "outlook-pst", outcome: { entries: { ...NOTHING, added: 16, others: 2 }, files: 3 } },
    "Added 14 messages and 2 other entries with 3 files",
  ],
  [
    { datasourceName: "filesystem", outcome: { entries: { ...NOTHING, added: 20 }, files: 2 } },
    "Added 20 files and 2 files in them",
  ],
  [{ outcome: { entries: NOTHING } }, "It held nothing to import"],
  [{ outcome: { entries: { ...NOTHING, isAround: true } } }, "It held nothing to import"],
  [{ isContinuation: true, outcome: { entries: NOTHING } }, "Nothing had changed"],
  [{ outcome: {} }, "Imported"],
] as const)("says what an import brought: %j", (fields, text) => {
  expect(describeOutcome(run(fields))).toBe(text);
});

it.each([
  [{ entries: { added: 132, changed: 2, removed: 12 } }, "Added 132 messages, changed 2, removed 12"],
  [
    { entries: { added: 0, changed: 1, removed: 12 }, files: 1 },
    "Added 1 file, changed 1 message, removed 12",
  ],
  [{ entries: { ...NOTHING, removed: 1 } }, "Removed 1 message"],
  [{ entries: { ...NOTHING, isAround: true } }, "Brought up to date"],
  [{ entries: { ...NOTHING, isRepair: true } }, "Nothing had changed"],
  [{ entries: NOTHING }, "Nothing had changed"],
  [{}, "Updated"],
] as const)("says what an update did: %j", (outcome, text) => {
  expect(describeOutcome(run({ operation: "update", outcome }))).toBe(text);
});

it("says of a repair whether it mended anything", () => {
  const repair = (entries: object) =>
    run({ operation: "update", isRereading: true, outcome: { entries: { ...NOTHING, ...entries } } });
  expect(describeOutcome(repair({ isRepair: true }))).toBe("Some texts are read better now");
  expect(describeOutcome(repair({}))).toBe("Nothing had changed");
});

it.each([
  [{ files: 2 }, "Left out: 2 files"],
  [{ texts: 1, names: 4 }, "Left out: the text of 1 file. Of 4 files, only the names are searched"],
  [{ entries: 3, files: 1, parts: 1 }, "Left out: 3 entries, 1 file, parts of 1 file"],
])("says what an import could not bring: %j", (leftOut, told) => {
  const outcome = { entries: { ...NOTHING, added: 1 }, leftOut };
  expect(describeEnd(run({ outcome }))).toBe(`Added 1 message. ${told}`);
});

it.each([
  ["an update has kept because its export lacks it", "mbox", false, "Kept, as this export doesn’t hold them"],
  ["came from another browser", "chromium-bookmarks", false, "Kept, though they are missing there"],
  ["a repair has not read again", "mbox", true, "Not repaired, as only the newest copy is read"],
])("names what %s", (_, datasourceName, isRereading, told) => {
  const missingParts = { count: 60, names: ["Recipes", "Garden", "Travel", "Work"] };
  const outcome = { entries: NOTHING, files: 0, missingParts };
  expect(describeEnd(run({ datasourceName, operation: "update", isRereading, outcome }))).toBe(
    `Nothing had changed. ${told}: “Recipes”, “Garden”, “Travel”, and 57 more`,
  );
});

it("says of a document what is wrong with it when there is no other", () => {
  const error = { message: "PDF import failed before text extraction. a.pdf: No password given" };
  expect(explainMishap(run({ state: "failed", error })).reason).toMatch(
    /^“a.pdf” is protected by a password\./,
  );
});

it("says why a browser's bookmarks can't be read", () => {
  const message =
    "ChromiumBookmarksPlugin: encrypted bookmark files are present, but clear-text ones are missing.";
  expect(explainMishap(run({ state: "failed", error: { message } })).reason).toMatch(/^The browser keeps/);
});

it.each([
  ["Failed to parse the file a.json: It breaks off.", "It breaks off."],
  ["Invalid mbox source: File is empty", "File is empty."],
])(
  "gives the reason of a failure as a sentence, without saying twice that it failed: %s",
  (message, told) => {
    expect(explainMishap(run({ state: "failed", error: { message } })).reason).toBe(told);
  },
);

it.each([
  [{ state: "failed" }, "Nothing of it was kept."],
  [{ state: "interrupted", keptBlocks: 5 }, "A part of it had arrived."],
  [{ state: "failed", operation: "update", stage: "diff" }, "“Letters” is as it was before."],
  [
    { state: "cancelled", operation: "update", stage: "persistence" },
    "“Letters” may have some of the changes already.",
  ],
  [
    {
      state: "failed",
      operation: "update",
      stage: "persistence",
      error: { message: "", code: "NoRoomError" },
    },
    "“Letters” is as it was before.",
  ],
  [{ state: "failed", operation: "update" }, ""],
] as const)("says what remains of %j", (fields, text) =>
  expect(explainMishap(run(fields)).remains).toBe(text),
);
