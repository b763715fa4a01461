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

it.each([
  [{ outcome: { added: 2000, changed: 0, files: 1, durationMs: 9e3 } }, "Added 2,000 with 1 file in 9 s"],
  [
    { datasourceName: "filesystem", outcome: { added: 20, changed: 0, files: 2 } },
    "Added 20 with 2 files in them",
  ],
  [{ operation: "update", outcome: { added: 2, changed: 0, removed: 1 } }, "Added 2, removed 1"],
  [{ operation: "update", outcome: { added: 0, changed: 0, files: 1 } }, "Added 1 file"],
  [{ operation: "update", outcome: { added: 0, changed: 0, files: 0 } }, "Nothing had changed"],
  [{ operation: "update", outcome: { added: 0, changed: 0 } }, "Brought up to date"],
] as const)("says what %j brought", (fields, text) => expect(describeOutcome(run(fields))).toBe(text));

it.each([
  [0, "Added 30 notes"],
  [90, "Added 90, removed 90"],
])("counts the same thing on both sides when %i went", (removed, text) => {
  const outcome = { added: 90, changed: 0, removed };
  expect(describeOutcome(run({ operation: "update", outcome }), "30 notes")).toBe(text);
});

it("tells in one sentence which entries and files came", () => {
  const brought = run({ outcome: { added: 90, changed: 0, files: 3 } });
  expect(describeOutcome(brought, "30 notes")).toBe("Added 30 notes and 3 files");
  expect(describeOutcome(brought, "14 messages and 2 other entries")).toBe(
    "Added 14 messages and 2 other entries with 3 files",
  );
});

it.each([
  ["pdf", "Added 1. Left out: 2 files"],
  ["filesystem", "Added 1. Left out: the text of 2 files"],
  ["ics-calendar", "Added 1. Not read in full: 2 files"],
  ["evernote", "Added 1. Not read in full: 2 files"],
  ["imessage", "Added 1. Not read in full: 2 files"],
  ["apple-notes", "Added 1. Missing or incomplete: 2 files"],
])("tells what an import from %s could not bring", (datasourceName, text) => {
  expect(describeEnd(run({ datasourceName, outcome: { added: 1, changed: 0, leftOutFiles: 2 } }))).toBe(text);
});

it.each([
  ["an update has kept because its export lacks it", false, "Kept, as this export doesn’t hold them"],
  ["a repair could not read again", true, "Not repaired, as no copy is left"],
])("names what %s", (_, isRereading, told) => {
  const missingParts = { count: 60, names: ["Recipes", "Garden", "Travel", "Work"] };
  const outcome = { added: 0, changed: 0, files: 0, missingParts };
  expect(describeEnd(run({ operation: "update", isRereading, outcome }))).toBe(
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

it.each(["Failed to parse the file a.json", "Invalid mbox source"])(
  "gives the reason of a failure without saying twice that it failed: %s",
  (preamble) => {
    const error = { message: `${preamble}: It breaks off.` };
    expect(explainMishap(run({ state: "failed", error })).reason).toBe("It breaks off.");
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
