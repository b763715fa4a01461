/*
 * Checks the line of text that tells how far a run has got, given its state, stage and message.
 */
import { expect, it } from "vitest";
import type { ImportRun } from "./import-run.ts";
import { describeProgress } from "./run-progress.ts";

/**
 * `as const` keeps "import" and "running" as literal types, which `ImportRun` asks for.
 */
const running = { importId: "i", vaultId: "v", operation: "import", state: "running" } as const;
const run = { ...running, datastoreName: "", datasourceName: "", startedAt: 0, heardAt: 0 };

it.each([
  [{ stage: "persistence", message: "Written 1500/2076 blocks" }, "Saving, 1,500 of 2,076"],
  [
    { stage: "transformation", message: "Processed 40 conversations" },
    "Reading the export, 40 conversations",
  ],
  [{ stage: "transformation", message: "Processed 2/24 PDF file(s)" }, "Reading the export, 2 of 24 files"],
  [{ stage: "transformation", message: "Loading plugin" }, "Reading the export"],
  [
    { stage: "transformation", message: "Waiting for the internet connection" },
    "Waiting for the internet connection",
  ],
  [{ state: "waiting", stage: "queued", queuePosition: 3 }, "Waiting, number 3 in line"],
  [{ stage: "diff", isAsleep: true }, "Paused while the computer sleeps"],
  [{ stage: "a stage of tomorrow" }, "Starting"],
] satisfies [Partial<ImportRun>, string][])("says of %j: %s", (fields, text) => {
  // Each case lays its fields over the same running import. Counts are picked out of the message,
  // as 1500/2076 is, while "Loading plugin" has none and leaves just the stage. A stage that isn't
  // known must still give a text.
  expect(describeProgress({ ...run, ...fields })).toBe(text);
});
